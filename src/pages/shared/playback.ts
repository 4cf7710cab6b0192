/** The address at which a page can play a recording of the backend's; empty when it can't be played. */
export async function playbackFileUrl(path: string): Promise<string> {
  const answer = await window.zpDash.recordingAddress(path).catch(() => null);
  return answer?.ok ? answer.url : "";
}
