/**
 * Asks the user for files through a temporary hidden input, which is taken out of the page again
 * as soon as a choice or a cancel settles the promise.
 */
const MEDIA_FILES = "image/*,video/*,audio/mpeg,audio/wav,audio/x-wav,.mp3,.wav,.glb,.gltf";

/** Opens the system's file chooser; nothing chosen gives an empty list. */
export function chooseFiles(accept: string = MEDIA_FILES): Promise<File[]> {
  const input = document.createElement("input");
  input.type = "file";
  input.multiple = true;
  input.accept = accept;
  input.hidden = true;
  document.body.append(input);
  return new Promise<File[]>((resolve) => {
    input.addEventListener("change", () => resolve([...(input.files ?? [])]));
    input.addEventListener("cancel", () => resolve([]));
    input.click();
  }).finally(() => input.remove());
}
