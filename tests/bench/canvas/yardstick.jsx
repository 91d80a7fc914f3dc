// A common flow library with the same scene, as its own documentation says to use it. It isn't part of the program.
import { Handle, Position, ReactFlow, useNodesState } from "@xyflow/react";
import { createRoot } from "react-dom/client";
import "@xyflow/react/dist/style.css";
import "./yardstick.css";
import { CARD, makeCards, makePicture, PICTURES, TEXT } from "./scene.ts";

const query = new URLSearchParams(location.search);
const cards = makeCards(Number(query.get("n")));
/**
 * Awaited at the top level, so every picture is ready before the first render and making them
 * doesn't overlap with a gesture.
 */
const pictures = await Promise.all(
  Array.from({ length: PICTURES }, async (_, i) => URL.createObjectURL(await makePicture(i))),
);
const initial = cards.map(({ id, x, y, title, picture }) => ({
  id,
  type: "card",
  position: { x, y },
  width: CARD.width,
  height: CARD.height,
  data: { title, picture: picture === undefined ? undefined : pictures[picture] },
}));
/**
 * slice(1) shifts the index by one: at i = 0 the id is n1 and cards[0] is n0, so e0 runs from n0
 * to n1.
 */
const edges = cards.slice(1).map(({ id }, i) => ({ id: `e${i}`, source: cards[i].id, target: id }));

/**
 * Kept outside the component so that it stays the same object between renders; a new one each time
 * would make the library mount the cards again.
 */
const nodeTypes = {
  card: ({ data }) => (
    <>
      <Handle type="target" position={Position.Left} />
      <div className="card">
        <header>{data.title}</header>
        {data.picture ? <img src={data.picture} draggable={false} alt="" /> : <p>{TEXT}</p>}
      </div>
      <Handle type="source" position={Position.Right} />
    </>
  ),
};

function Flow() {
  const [nodes, setNodes, onNodesChange] = useNodesState(initial);
  const onInit = (flow) => {
    const place = (id) => {
      const { x, y } = flow.getNode(id).position;
      return [x, y];
    };
    // openBoard waits for this object, so a board counts as ready only after the flow has been
    // initialised.
    window.bench = {
      select: (count) => setNodes((all) => all.map((node, i) => ({ ...node, selected: i < count }))),
      grip: () => {
        // 60 units inside the card in the flow's own coordinates, which is 30 pixels on the screen
        // at zoom 0.5.
        const { x, y } = flow.flowToScreenPosition({ x: place("n0")[0] + 60, y: place("n0")[1] + 60 });
        return [x, y];
      },
      state: () => {
        const { x, y, zoom } = flow.getViewport();
        // Needs at least 151 cards, since place reads the position of n150. Both cards are among
        // the first 200, which "drag 200" selects.
        return [x, y, zoom, ...place("n0"), ...place("n150")];
      },
      // Cards have no reduced form here, so both numbers are the same count.
      mounted: () => [document.querySelectorAll(".card").length, document.querySelectorAll(".card").length],
    };
  };
  return (
    <ReactFlow
      nodes={nodes}
      edges={edges}
      onNodesChange={onNodesChange}
      nodeTypes={nodeTypes}
      onlyRenderVisibleElements
      minZoom={0.02}
      maxZoom={4}
      panOnScroll
      panOnScrollSpeed={1}
      autoPanOnNodeDrag={false}
      defaultViewport={{ x: 20, y: 20, zoom: Number(query.get("zoom")) }}
      onInit={onInit}
    />
  );
}
createRoot(document.getElementById("root")).render(<Flow />);
