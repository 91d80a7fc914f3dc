/*
 * Turns a flat list of slash-separated paths into nested nodes and draws them as nested lists.
 * Paths with a common beginning share their folder nodes: "a/x.md" and "a/y.md" give one node "a"
 * with two children. Whether a node has children decides between the folder and the file icon.
 */
import { File, Folder } from "lucide-react";

export interface FileTreeNode {
  name: string;
  path: string;
  /** Only folders have them. */
  children?: FileTreeNode[];
}

/** The folders and files that a list of paths names, in its order. */
export function buildFileTree(paths: readonly string[]): FileTreeNode[] {
  const tree: FileTreeNode[] = [];
  for (const path of paths) {
    // Drops empty names, so "/a//b/" gives "a" and "b", and an empty path adds nothing.
    const names = path.split("/").filter(Boolean);
    let siblings = tree;
    for (const [depth, name] of names.entries()) {
      let node = siblings.find((one) => one.name === name);
      if (!node) {
        node = { name, path: names.slice(0, depth + 1).join("/") };
        siblings.push(node);
      }
      // The last name gets no children and so counts as a file, unless another path goes on below
      // it.
      if (depth === names.length - 1) break;
      node.children ??= [];
      siblings = node.children;
    }
  }
  return tree;
}

export const SkillFileTree = ({ nodes }: { nodes: readonly FileTreeNode[] }) => (
  <ul>
    {nodes.map(({ name, path, children }) => (
      <li key={path}>
        <span className="flex min-w-0 items-center gap-1.5 py-0.5">
          {children ? (
            <Folder className="size-3.5 shrink-0" aria-hidden />
          ) : (
            <File className="size-3.5 shrink-0 text-muted-foreground" aria-hidden />
          )}
          <span className="truncate font-mono text-xs" title={path}>
            {name}
          </span>
        </span>
        {children && (
          <div className="pl-3.5">
            <SkillFileTree nodes={children} />
          </div>
        )}
      </li>
    ))}
  </ul>
);
