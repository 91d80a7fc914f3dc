/** The name under which the page opens a link that the user has confirmed: such links may lead anywhere on the web. */
export const CONFIRMED_LINK = "lumavane-confirmed-link";
