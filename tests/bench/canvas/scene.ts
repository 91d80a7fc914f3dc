/** One board for every engine: a square grid of cards, each joined to the next, every second one a picture. */
export const CARD = { width: 260, height: 220, gap: 60 };
export const PICTURES = 24;
export const TEXT = "A wide shot of the harbour at dawn, fog over the water, two boats leaving.";

export interface Card {
  id: string;
  x: number;
  y: number;
  title: string;
  /** Which of the pictures it shows. */
  picture?: number;
}

export function makeCards(count: number): Card[] {
  const columns = Math.ceil(Math.sqrt(count));
  return Array.from({ length: count }, (_, i) => ({
    id: `n${i}`,
    x: (i % columns) * (CARD.width + CARD.gap),
    y: Math.floor(i / columns) * (CARD.height + CARD.gap),
    title: `Card ${i}`,
    ...(i % 2 === 1 && { picture: i % PICTURES }),
  }));
}

/** A photograph's worth of detail, so that decoding and drawing it costs what a photograph costs. */
export async function makePicture(index: number): Promise<Blob> {
  const canvas = new OffscreenCanvas(512, 384);
  const context = canvas.getContext("2d");
  if (!context) throw new Error("no 2d context");
  const sky = context.createLinearGradient(0, 0, 512, 384);
  sky.addColorStop(0, `hsl(${index * 15} 60% 70%)`);
  sky.addColorStop(1, `hsl(${index * 15 + 120} 50% 30%)`);
  context.fillStyle = sky;
  context.fillRect(0, 0, 512, 384);
  for (let i = 0; i < 400; i++) {
    context.fillStyle = `hsl(${(i * 37 + index * 11) % 360} 40% 50% / 0.3)`;
    context.beginPath();
    context.arc((i * 71) % 512, (i * 131 + index * 17) % 384, 4 + (i % 19), 0, 7);
    context.fill();
  }
  return canvas.convertToBlob({ type: "image/jpeg", quality: 0.7 });
}

/** What the driver asks of each engine. */
export interface BenchPage {
  /** Selects the first cards. */
  select(count: number): void;
  /** Opens the prompt panel of a card on the left: a wheel that begins to turn over a panel is the panel's. */
  openPanel?(): void;
  /** Where a press takes hold of the first card. */
  grip(): [x: number, y: number];
  /** Camera and places of two cards: shows that something moved. */
  state(): number[];
  /** Cards with their whole content, and all elements of cards. */
  mounted(): [whole: number, all: number];
}
