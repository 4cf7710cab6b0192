import { PlainError } from "../../common/rules/plain-error.ts";

/** A no with its sentence for the phone or the user, and the HTTP status that says what kind of no it is. */
export class RemoteRefusal extends PlainError {
  readonly status: number;

  constructor(message: string, status = 400) {
    super(message);
    this.status = status;
  }
}

export const sharingEnded = () => new RemoteRefusal("Remote session ended.", 401);
