/** The dashboard's screens, in the order of the rail. */
export interface Screen {
  id: string;
  title: string;
  /** The outline of its rail button's icon, on a field of 20 by 20. A screen without one is reached elsewhere. */
  icon: string;
}

export const SCREENS: readonly Screen[] = [
  { id: "today", title: "Home", icon: "M3.5 9 10 3.5 16.5 9v7.5h-4.5v-4.5h-4v4.5H3.5z" },
  { id: "agents", title: "Agents", icon: "M4 4.5h12v9H9.5L6 16.5v-3H4zM7.5 8v1.5M12.5 8v1.5" },
  {
    id: "scheduler",
    title: "Scheduler",
    icon: "M10 3.5a6.5 6.5 0 1 1 0 13 6.5 6.5 0 0 1 0-13M10 6.5V10l2.5 1.75",
  },
  { id: "meetings", title: "Meetings", icon: "M3.5 6h9v8h-9zM12.5 9l4-2.25v6.5l-4-2.25" },
  {
    id: "dictation",
    title: "Dictation",
    icon: "M10 3.5a2 2 0 0 1 2 2V10a2 2 0 0 1-4 0V5.5a2 2 0 0 1 2-2M5 9.5a5 5 0 0 0 10 0M10 14.5v2.5",
  },
  { id: "connectors", title: "Connectors", icon: "M7 3.5V7M13 3.5V7M5 7h10v2.5a5 5 0 0 1-10 0zM10 14.5v2.5" },
  { id: "workspaces", title: "Workspaces", icon: "M4 4h5v5H4zM11 4h5v5h-5zM4 11h5v5H4zM11 11h5v5h-5z" },
];
