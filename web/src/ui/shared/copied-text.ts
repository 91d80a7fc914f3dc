/**
 * Office programs copy a picture of their text along with it. Browsers copy a picture with its HTML, which has no text
 * of its own but its caption.
 */
export function isCopiedText(clipboard: DataTransfer): boolean {
  if (!clipboard.getData("text/plain").trim()) return false;
  const { body } = new DOMParser().parseFromString(clipboard.getData("text/html"), "text/html");
  for (const part of body.querySelectorAll("figure, style")) part.remove();
  return body.textContent?.trim() !== "";
}
