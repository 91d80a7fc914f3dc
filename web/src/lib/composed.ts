/** macOS writes the "ü" in a file's name as "u" and two dots: whoever typed that name would never find the file. */
export const composed = (name: string): string => name.normalize("NFC");

/** What is compared when somebody looks for a name. */
export const searchable = (text: string): string => composed(text).toLowerCase();
