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
    return <p className="select-text whitespace-pre-wrap text-[13.5px] [overflow-wrap:anywhere]">{text}</p>;
  }
}
