/**
 * A file or a link that is dropped where nothing takes it would be opened in a window of its own. Here the pointer says
 * that it can't be dropped.
 */
export function refuseStrayDrops(): () => void {
  const refuse = (event: DragEvent) => {
    const { dataTransfer, target, defaultPrevented } = event;
    const isForText = target instanceof Element && target.closest("input,textarea,[contenteditable]") !== null;
    if (!dataTransfer || defaultPrevented || (isForText && !dataTransfer.types.includes("Files"))) return;
    event.preventDefault();
    dataTransfer.dropEffect = "none";
  };
  window.addEventListener("dragover", refuse);
  return () => window.removeEventListener("dragover", refuse);
}
