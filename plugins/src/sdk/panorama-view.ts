/**
 * Draws a panorama with three.js on the inside of a sphere, with the camera at its centre.
 * showPanorama returns its end function at once, while start loads the engine and the picture,
 * builds the scene and begins the frame loop. Each step that takes something puts its undoing on a
 * shared list, which end works off backwards. Pointer and wheel events only change the angles and
 * the field of view; the loop reads them for each frame. The callback gets true once drawing has
 * begun, or false after a failure, and nothing once the view was ended.
 */
type Engine = typeof import("../lib/three.ts");
let engine: Promise<Engine> | undefined;
const loadEngine = (): Promise<Engine> => {
  engine ??= import(/* @vite-ignore */ `${location.origin}/plugins/lib/three.js`);
  return engine;
};

const MAX_TEXTURE = 4096;
const RADIUS = 500;
const clamp = (value: number, least: number, most: number) => Math.min(most, Math.max(least, value));

async function loadPicture(source: string, limit: number): Promise<HTMLImageElement | HTMLCanvasElement> {
  const image = new Image();
  // Must be set before src starts the request; WebGL refuses pixels from another origin that were
  // loaded without CORS.
  image.crossOrigin = "anonymous";
  image.src = source;
  // Rejects for a picture that cannot be read, which ends in the catch of start.
  await image.decode();
  const { naturalWidth: width, naturalHeight: height } = image;
  // The stricter side decides and nothing is enlarged: with a limit of 4096, 8192 by 4096 gives
  // 0.5 and becomes 4096 by 2048.
  const scale = Math.min(1, limit / width, limit / height);
  if (scale === 1) return image;
  const canvas = document.createElement("canvas");
  canvas.width = Math.round(width * scale);
  canvas.height = Math.round(height * scale);
  canvas.getContext("2d")?.drawImage(image, 0, 0, canvas.width, canvas.height);
  return canvas;
}

/** Shows the inside of a sphere with the picture on it; turned by dragging, by itself otherwise. Returns its end. */
export function showPanorama(parent: HTMLElement, source: string, onReady: (isShown: boolean) => void): () => void {
  const undo: (() => void)[] = [];
  let isOver = false;
  // Taking the entries out of the list makes a second call harmless. Backwards, the frame loop
  // stops before the material and the renderer that it draws with are gone.
  const end = () => {
    isOver = true;
    for (const one of undo.splice(0).reverse()) one();
  };

  async function start() {
    const three = await loadEngine();
    // The view may have ended during a wait. Its list was worked off then, so whatever is made
    // after that would not be released; the check has to follow each await.
    if (isOver) return;
    const renderer = new three.WebGLRenderer({ antialias: true });
    undo.push(() => {
      renderer.dispose();
      renderer.forceContextLoss();
      renderer.domElement.remove();
    });
    const picture = await loadPicture(source, Math.min(MAX_TEXTURE, renderer.capabilities.maxTextureSize));
    if (isOver) return;

    const texture = new three.Texture(picture);
    texture.colorSpace = three.SRGBColorSpace;
    texture.minFilter = three.LinearFilter;
    texture.magFilter = three.LinearFilter;
    texture.generateMipmaps = false;
    texture.needsUpdate = true;
    // Mirroring one axis turns the faces inwards, so that they are visible from the centre and the
    // picture does not read backwards.
    const sphere = new three.SphereGeometry(RADIUS, 96, 64).scale(-1, 1, 1);
    const material = new three.MeshBasicMaterial({ map: texture });
    undo.push(() => {
      for (const part of [texture, sphere, material]) part.dispose();
    });
    const scene = new three.Scene().add(new three.Mesh(sphere, material));
    const camera = new three.PerspectiveCamera(70, 1, 1, 1100);
    renderer.setPixelRatio(Math.min(2, devicePixelRatio));
    renderer.setClearColor(0x000000, 1);
    Object.assign(renderer.domElement.style, { width: "100%", height: "100%", display: "block" });
    parent.append(renderer.domElement);

    // Observing also reports once at the start, which sets the first size. At least 1 keeps a
    // collapsed parent from giving an aspect of 0/0; the false leaves the canvas style at 100%.
    const sizes = new ResizeObserver(() => {
      const width = Math.max(1, parent.clientWidth);
      const height = Math.max(1, parent.clientHeight);
      camera.aspect = width / height;
      camera.updateProjectionMatrix();
      renderer.setSize(width, height, false);
    });
    sizes.observe(parent);
    undo.push(() => sizes.disconnect());

    let [yaw, pitch] = [0, 0];
    let isHeld = false;
    const events = new AbortController();
    const { signal } = events;
    undo.push(() => events.abort());
    const view = renderer.domElement;
    const hold = (event: PointerEvent) => {
      isHeld = true;
      view.setPointerCapture(event.pointerId);
    };
    const release = () => {
      isHeld = false;
    };
    const turn = ({ movementX, movementY }: PointerEvent) => {
      if (!isHeld) return;
      yaw -= movementX * 0.12;
      // Degrees: the limit keeps the polar angle below between 6 and 174, off the poles, where
      // looking straight up or down leaves the camera's roll undefined.
      pitch = clamp(pitch + movementY * 0.12, -84, 84);
    };
    const widen = (event: WheelEvent) => {
      event.preventDefault();
      // One wheel step with a deltaY of 100 widens 70 degrees to 73.5.
      camera.fov = clamp(camera.fov + event.deltaY * 0.035, 38, 86);
      camera.updateProjectionMatrix();
    };
    view.addEventListener("pointerdown", hold, { signal });
    view.addEventListener("pointermove", turn, { signal });
    view.addEventListener("pointerup", release, { signal });
    view.addEventListener("pointercancel", release, { signal });
    // Not passive, because widen must be able to stop the page from scrolling.
    view.addEventListener("wheel", widen, { signal, passive: false });

    let frame = 0;
    const draw = () => {
      frame = requestAnimationFrame(draw);
      // Turns slowly by itself unless a pointer holds it; the step is per frame, not per second.
      if (!isHeld) yaw += 0.02;
      const [polar, around] = [three.MathUtils.degToRad(90 - pitch), three.MathUtils.degToRad(yaw)];
      camera.lookAt(new three.Vector3().setFromSphericalCoords(RADIUS, polar, around));
      renderer.render(scene, camera);
    };
    draw();
    // Reads frame only when it runs, and so cancels the latest request, not the first.
    undo.push(() => cancelAnimationFrame(frame));
    onReady(true);
  }

  start().catch((error) => {
    // An error after the end, such as a picture that fails late, concerns nobody any more.
    if (isOver) return;
    console.error("[plugin] panorama", error);
    end();
    onReady(false);
  });
  return end;
}
