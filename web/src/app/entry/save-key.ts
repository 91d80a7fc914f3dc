const S = 83;

/**
 * Before the browser saves a page as a file it ends all its requests: what is being made would be lost, though it is paid
 * for. In the desktop's window the host keeps this and more from it, in every frame. Here HTML nodes do the same for
 * themselves, in `plugins/frame.html`.
 */
export function refuseSaveKey(): () => void {
  const refuse = (event: KeyboardEvent) => {
    const isCommand = (event.ctrlKey || event.metaKey) && !event.altKey && !event.shiftKey;
    // By its code, as the browser itself knows it in every layout.
    if (isCommand && event.keyCode === S) event.preventDefault();
  };
  addEventListener("keydown", refuse, true);
  return () => removeEventListener("keydown", refuse, true);
}
