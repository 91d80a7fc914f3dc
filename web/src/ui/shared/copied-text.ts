/**
 * Office programs copy a picture of their text along with it. Browsers copy a picture with its HTML, which has no text
 * of its own.
 */
export function isCopiedText(clipboard: DataTransfer): boolean {
  const { body } = new DOMParser().parseFromString(clipboard.getData("text/html"), "text/html");
  return Boolean(clipboard.getData("text/plain").trim() && body.textContent?.trim());
}
