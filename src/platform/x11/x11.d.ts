/** The part of the `x11` package that is used here. The package has no types of its own. */
declare module "x11" {
  import type { EventEmitter } from "node:events";
  import type { Socket } from "node:net";

  /** Answering true marks an error as handled. */
  export type Callback<Reply> = (error: Error | null, reply: Reply) => unknown;

  export interface Client extends EventEmitter {
    readonly stream: Socket;
    InternAtom(onlyIfExists: boolean, name: string, done: Callback<number>): void;
    GetProperty(
      remove: 0 | 1,
      window: number,
      property: number,
      type: number,
      offset: number,
      length: number,
      done: Callback<{ data: Buffer }>,
    ): void;
    ChangeProperty(
      mode: 0,
      window: number,
      property: number,
      type: number,
      format: 8 | 32,
      data: Buffer,
    ): void;
    ChangeWindowAttributes(window: number, attributes: { eventMask: number }): void;
    terminate(): void;
  }

  export interface Display {
    client: Client;
    screen: { root: number }[];
  }

  const x11: {
    createClient(options: { display: string }, done: Callback<Display>): Client;
    eventMask: { PropertyChange: number };
  };
  export default x11;
}
