/** The version in package.json; a test holds them together. */
export const APP_VERSION = "v0.1.0";
