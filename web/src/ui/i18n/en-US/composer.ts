/*
 * Holds the English wording of the start screen, where a user describes an idea, picks a project
 * and starts creating. Besides labels and errors it carries ready-made prompts, grouped by scene.
 * `inspiration.scenes` names the groups and `inspiration.prompts` holds their ideas under the same
 * names, so a scene and its ideas are matched by key.
 */
import type { Texts } from "../texts.ts";
import type { composer as zh } from "../zh-CN/composer.ts";

/**
 * A new scene needs an entry in both `scenes` and `prompts`. The ideas sit in objects with the
 * keys 0 to 2 and not in lists, because `MessageKey` treats a list of strings as a single key but
 * goes into an object: each idea thus has a typed key of its own, ending for example in
 * "prompts.poster.1". Adding a fourth idea means adding key 3 in both languages. The ideas under
 * `model` presuppose an imported 3D model, while the others can be used from nothing. The errors
 * `submit` and `create` tell the user that the input was kept, so they fit only where it has not
 * been cleared.
 */
export const composer: Texts<typeof zh> = {
  title: "What will you create today?",
  subtitle: "Describe your idea, and the Agent brings it to life on the canvas",
  placeholder: "What would you like to create? Describe the subject, style, and purpose…",
  startCanvas: "Start with Canvas",
  configBlocked: "No model is configured yet, so generation can't start.",
  openSettings: "Open settings",
  errors: {
    projectMissing: "The selected project no longer exists. Choose another project.",
    notReady: "Project data is not ready. Complete recovery before trying again.",
    fileRead: "Could not read the attachments. Add the files again.",
    attachmentRegistration: "Could not hand the attachments to the Agent. Add them again.",
    submit: "Could not start creating. Your input has been kept.",
    create: "Could not open a blank canvas. Your input has been kept.",
  },
  inspiration: {
    label: "Creation ideas",
    scenes: {
      model: "3D product visuals",
      product: "Product images",
      poster: "Posters",
      social: "Social visuals",
      video: "Short videos",
      story: "Storyboards",
    },
    prompts: {
      model: {
        0: "Using the imported 3D model, create a pale stone scene with soft daylight.",
        1: "Place the imported 3D model on still water at dusk, backlit to bring out its outline and reflection.",
        2: "From the imported 3D model, make matching front, side, and top product shots.",
      },
      product: {
        0: "Shoot a clean white-background hero image of a glass perfume bottle with clear, bright light.",
        1: "Set a ceramic mug on a kitchen counter in slanting morning window light, cozy and lived-in.",
        2: "Make four colorways of a running shoe, keeping the same composition in every image.",
      },
      poster: {
        0: "Design a jazz festival poster in deep blue with brass silhouettes and room for a title.",
        1: "Create a minimalist poster for a new coffee, one latte in the center with plenty of white space.",
        2: "Paint a retro sci-fi film poster: an astronaut in a red desert looking up at two moons.",
      },
      social: {
        0: "Make a set of three autumn outfit visuals in warm tones for vertical feeds.",
        1: "Draw a hand-painted promo for a weekend market, bright and busy with stalls and bunting.",
        2: "Style a breakfast as an overhead flat lay on wood and linen in early light.",
      },
      video: {
        0: "Generate a 5-second clip of a rainy street at night, neon in the puddles, with a slow push-in.",
        1: "Show ice dropping into an iced coffee in slow motion, with a splash against a clean background.",
        2: "Make an aerial shot gliding over a mountain ridge above the clouds at sunrise.",
      },
      story: {
        0: "Storyboard a 30-second film: a girl finds an unsent letter in an old bookshop.",
        1: "Storyboard a six-shot ad for a camping lantern, from dusk to deep night.",
        2: 'Break "a little fox sees snow for the first time" into eight picture-book shots.',
      },
    },
  },
  project: {
    label: "Project",
    select: "Select work project",
    current: "Current project: {{name}}",
    search: "Search projects…",
    create: "New project",
    none: "No project",
    empty: "No matching projects",
    close: "Close project list",
  },
};
