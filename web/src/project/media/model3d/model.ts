/*
 * Fetches a glTF file, hashes its bytes, parses it and puts it into a scene with lights, along
 * with the centre and radius by which cameras are placed. Whoever loads a model must dispose of
 * it: that raises a flag, at which waiting drawings stop, and then frees what the scene holds on
 * the graphics card.
 */
import { Box3, DirectionalLight, HemisphereLight, type Mesh, Scene, Sphere, Texture, type Vector3 } from "three";
import { GLTFLoader } from "three/addons/loaders/GLTFLoader.js";
import { sha256 } from "../../../lib/sha256.ts";

/** A model in the light, with the measure that poses are told in. */
export interface Model {
  scene: Scene;
  centre: Vector3;
  radius: number;
  /** Names the bytes of the file. */
  digest: string;
  isDisposed: boolean;
  dispose(): void;
}

function createPreviewLights(): Scene {
  const sun = new DirectionalLight(0xffffff, 1.8);
  sun.position.set(5, 8, 4);
  const fill = new DirectionalLight(0xffffff, 0.6);
  fill.position.set(-4, 2, -3);
  return new Scene().add(new HemisphereLight(0xffffff, 0x444444, 1.2), sun, fill);
}

/** Half the diagonal of its box; what has no size still needs a distance to be seen from. */
function measure(scene: Scene): Pick<Model, "centre" | "radius"> {
  // A box of 2 by 2 by 1 has a diagonal of 3, so a radius of 1.5. The lights are in the scene by
  // now but have no geometry to widen the box.
  const { center: centre, radius } = new Box3().setFromObject(scene).getBoundingSphere(new Sphere());
  return { centre, radius: radius > 0 ? radius : 0.5 };
}

function disposeScene(scene: Scene): void {
  scene.traverse((part) => {
    // Lines and points have them as well.
    const { geometry, material: materials = [] } = part as Partial<Mesh>;
    geometry?.dispose();
    for (const material of [materials].flat()) {
      for (const held of Object.values(material)) {
        if (!(held instanceof Texture)) continue;
        held.dispose();
        // Disposing of a texture doesn't close its bitmap, which would keep the decoded pixels in
        // memory.
        if (held.image instanceof ImageBitmap) held.image.close();
      }
      material.dispose();
    }
  });
}

async function digestOf(bytes: ArrayBuffer): Promise<string> {
  // Browsers offer crypto.subtle only in secure contexts; elsewhere the hash is computed in
  // script.
  if (!crypto.subtle) return sha256(new Uint8Array(bytes));
  const digest = await crypto.subtle.digest("SHA-256", bytes);
  return btoa(String.fromCharCode(...new Uint8Array(digest)));
}

export async function loadModel(url: string): Promise<Model> {
  const response = await fetch(url);
  if (!response.ok) throw new Error(`${response.status} ${response.statusText}`);
  const bytes = await response.arrayBuffer();
  const digest = await digestOf(bytes);
  // Files that the model names by relative paths are looked for beside it: models/cube.glb gives
  // models/. A blob address has no such folder.
  const folder = /^https?:/.test(url) ? new URL(".", url).href : "";
  const { scene: object } = await new GLTFLoader().parseAsync(bytes, folder);
  const scene = createPreviewLights().add(object);
  const model: Model = {
    scene,
    ...measure(scene),
    digest,
    isDisposed: false,
    dispose() {
      model.isDisposed = true;
      disposeScene(scene);
    },
  };
  return model;
}
