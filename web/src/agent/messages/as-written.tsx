import { Component, type ReactNode } from "react";

interface Props {
  /** What is shown when the children can't be drawn. */
  text: string;
  children: ReactNode;
}

interface State {
  hasFailed: boolean;
  text: string;
}

/** For more, what draws it takes many seconds, in which the page stands still. */
const LONGEST = 300_000;

/**
 * Whole words, as many as a few screens hold. Of a text that still arrives only the last piece changes, and the browser
 * lays out those that are in sight: for a single paragraph of millions of letters it takes a second each time.
 */
const PIECES = /.{1,10000}(?:\s|$)|.{1,10000}/gsu;
/** Of a piece that hasn't been in sight yet. */
const HEIGHT_OF_LETTER = 0.4;

/** Whatever a model writes may trip what draws it. That must cost neither the conversation nor the canvas beside it. */
export class AsWritten extends Component<Props, State> {
  override state: State = { hasFailed: false, text: this.props.text };

  static getDerivedStateFromError(): Partial<State> {
    return { hasFailed: true };
  }

  static getDerivedStateFromProps({ text }: Props, last: State): State | null {
    // More has arrived since: perhaps that can be drawn.
    return text === last.text ? null : { hasFailed: false, text };
  }

  override render(): ReactNode {
    const { text, children } = this.props;
    if (!this.state.hasFailed && text.length <= LONGEST) return children;
    return (
      <div className="select-text whitespace-pre-wrap text-[13.5px] [overflow-wrap:anywhere]">
        {text.match(PIECES)?.map((piece, index) => (
          <p
            // biome-ignore lint/suspicious/noArrayIndexKey: pieces only follow one another.
            key={index}
            className="[content-visibility:auto]"
            style={{ containIntrinsicHeight: `auto ${piece.length * HEIGHT_OF_LETTER}px` }}
          >
            {piece}
          </p>
        ))}
      </div>
    );
  }
}
