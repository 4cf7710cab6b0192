/**
 * Whether a click is the second of a double click. A button that the first one has changed, such as from Install to
 * Stop, must not take it: whoever double-clicks wants the thing done once.
 */
export const isSecondClick = ({ detail }: MouseEvent): boolean => detail > 1;
