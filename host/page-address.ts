/** The page's own origin, the same at every start: all that the page stores belongs to it. */
export const PAGE_ADDRESS = "http://app.lumavane.localhost/";
