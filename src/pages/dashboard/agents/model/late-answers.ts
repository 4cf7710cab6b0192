/** The call's answer, or nothing when it fails or has not come in time. */
export function answerWithin<Answer>(ms: number, call: Promise<Answer>): Promise<Answer | undefined> {
  return new Promise((resolve) => {
    const timer = setTimeout(() => resolve(undefined), ms);
    call.then(resolve, () => resolve(undefined)).finally(() => clearTimeout(timer));
  });
}
