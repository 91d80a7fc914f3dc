export function ComposeStep() {
  return null;
}
