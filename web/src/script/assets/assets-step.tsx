export function AssetsStep() {
  return null;
}
