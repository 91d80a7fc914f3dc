/** The page asks, the host answers once. */
export interface Ask<Args extends unknown[] = unknown[], Answer = unknown> {
  kind: "ask";
  channel: string;
  argumentCount: number;
  /** For the compiler only, as in the other kinds. */
  types?: { args: Args; answer: Answer };
}

/** The page tells, nobody answers: for context that it keeps telling, since the next one mends a lost one. */
export interface Tell<Args extends unknown[] = unknown[]> {
  kind: "tell";
  channel: string;
  argumentCount: number;
  types?: { args: Args };
}

/** The host tells the page. */
export interface Push<Value = unknown> {
  kind: "push";
  channel: string;
  types?: { value: Value };
}

/** The host asks the page, each time over a port of its own. */
export interface Port<Request = unknown, Reply = unknown> {
  kind: "port";
  channel: string;
  types?: { request: Request; reply: Reply };
}

/** The number is written out because types are gone when the program runs; the compiler refuses a wrong one. */
type CountOf<Args extends unknown[]> = Required<Args>["length"] & number;

export const ask = <Args extends unknown[], Answer>(channel: string, argumentCount: CountOf<Args>) =>
  ({ kind: "ask", channel, argumentCount }) as Ask<Args, Answer>;
export const tell = <Args extends unknown[]>(channel: string, argumentCount: CountOf<Args>) =>
  ({ kind: "tell", channel, argumentCount }) as Tell<Args>;
export const push = <Value>(channel: string) => ({ kind: "push", channel }) as Push<Value>;
export const port = <Request, Reply>(channel: string) => ({ kind: "port", channel }) as Port<Request, Reply>;

/** The channels of one family, by the names of the bridge's methods. */
export type ChannelTable = Record<string, Ask | Tell | Push | Port>;

export type ArgsOf<Channel> = Channel extends { types?: { args: infer Args extends unknown[] } } ? Args : never;
export type AnswerOf<Channel> = Channel extends Ask<unknown[], infer Answer> ? Answer : never;

type Method<Channel> = Channel extends Ask
  ? (...args: ArgsOf<Channel>) => Promise<AnswerOf<Channel>>
  : Channel extends Tell
    ? (...args: ArgsOf<Channel>) => void
    : Channel extends Push<infer Value>
      ? (listener: (value: Value) => void) => () => void
      : never;

/** What the bridge makes of a table: a method for each channel but those on which the host asks. */
export type Methods<Table> = {
  [Name in keyof Table as Table[Name] extends Port ? never : Name]: Method<Table[Name]>;
};
