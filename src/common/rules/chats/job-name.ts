/** What people call a job: its label, or else its key read as words. */
export function jobName({ key, label }: { key: string; label?: string }): string {
  return label || key.replace(/[-_]+/g, " ").trim();
}
