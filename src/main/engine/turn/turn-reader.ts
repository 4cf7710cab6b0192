/** The half of a turn that all CLIs and all ways of running share: records in, events out, and what was seen. */
import { type Fields, isFields, parseJson } from "../../../common/rules/loose-json.ts";
import type { AgentEvent, EventOf } from "../agent-events.ts";
import { UNNAMED_ERROR } from "../engine-constants.ts";
import type { Turn } from "./turn.ts";
import type { Shortfall } from "./turn-result.ts";

/** One CLI's format, for one turn. */
export interface StreamReader {
  read(record: Fields): AgentEvent[];
  /** What it has gathered and not handed on, asked when a turn ends without its closing record. */
  rest?(): AgentEvent[];
  /** Follows something beside a one-shot run's output. Returns the function that ends this. */
  follow?(turn: Turn): () => void;
  /** What the turn left undone, asked when its process has exited. */
  shortfall?(stderr: string): Shortfall;
}

export class TurnReader {
  /** The CLI said that the turn is over. */
  protocolDone = false;
  /** The latest error; empty while there was none. */
  protocolError = "";
  sawText = false;
  sawUsage = false;

  readonly #turn: Turn;
  readonly #stream: StreamReader;
  readonly #reported = new Set<string>();

  constructor(turn: Turn, stream: StreamReader) {
    this.#turn = turn;
    this.#stream = stream;
  }

  /** Banners and broken lines are skipped. */
  handleLine(text: string): void {
    const record = parseJson(text);
    if (isFields(record)) this.handleRecord(record);
  }

  handleRecord(record: Fields): void {
    this.#turn.guard.observe(record);
    this.#countTools(record);
    for (const event of this.#stream.read(record)) {
      if (this.#turn.settled) return;
      this.#handle(event);
    }
  }

  /** Emits what is left of a turn that Stop or a crash has ended. Its words and tokens count too. */
  flush(): void {
    if (!this.protocolDone) for (const event of this.#stream.rest?.() ?? []) this.#handle(event);
  }

  /** Reports each error once. CLIs like to say one twice, broken into lines in different places. */
  reportError(given: string, cause: Pick<EventOf<"error">, "signedOut"> = {}): void {
    const message = given.trim() || UNNAMED_ERROR;
    const words = message.replaceAll(/\s+/g, " ");
    if (this.#reported.has(words)) return;
    this.#reported.add(words);
    this.#turn.emit({ ...cause, kind: "error", message });
  }

  #handle(event: AgentEvent): void {
    // The turn's runner decides when it is over, and says `done` itself.
    if (event.kind === "done") {
      this.protocolDone = true;
    } else if (event.kind === "error") {
      this.protocolError = event.message.trim() || UNNAMED_ERROR;
      // What a CLI says about being stopped is no error.
      if (!this.#turn.stopped) this.reportError(event.message, event);
    } else {
      this.sawText ||= event.kind === "text" && event.text.trim() !== "";
      this.sawUsage ||= event.kind === "usage";
      this.#turn.emit(event);
    }
  }

  #countTools(record: Fields): void {
    const { services, choice } = this.#turn.setup;
    try {
      for (const tool of services.toolRecords(choice.cli, record))
        this.#turn.emit({ kind: "product-tool", tool });
    } catch (error) {
      services.reportError("product-tool", error);
    }
  }
}
