/** One wrong value of a request. */
export interface ValueError {
  type: string;
  loc: string[];
  msg: string;
}

/** A refusal of the store, in the form in which the backend program answers one. */
export class HttpError extends Error {
  readonly status: number;
  readonly detail: string | ValueError[];

  constructor(status: number, detail: string | ValueError[]) {
    super(typeof detail === "string" ? detail : detail.map(({ msg }) => msg).join(" "));
    this.status = status;
    this.detail = detail;
  }
}
