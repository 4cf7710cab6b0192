/** The user's own notes of a meeting: plain text, in which a line may be a task with a box to tick. */

const NOTE_TASK = /^\s*-\s*\[([ xX])\]\s?(.*)$/;

export interface NoteTask {
  done: boolean;
  text: string;
}

/** Null for an ordinary line. */
export function noteTask(line: string): NoteTask | null {
  const found = NOTE_TASK.exec(line);
  return found && { done: found[1] !== " ", text: found[2]! };
}

/** The notes with the box of that line, counted from 0, ticked or cleared. Null when the line is no task. */
export function tickNoteTask(notes: string, index: number, done: boolean): string | null {
  const lines = notes.split("\n");
  const line = lines[index];
  if (line === undefined || !noteTask(line)) return null;
  lines[index] = line.replace(/\[[ xX]\]/, done ? "[x]" : "[ ]");
  return lines.join("\n");
}

export function countNoteLines(notes: string): number {
  return notes.split(/[\r\n]+/).filter((line) => line.trim()).length;
}
