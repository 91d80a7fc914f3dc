export function ShotsStep() {
  return null;
}
