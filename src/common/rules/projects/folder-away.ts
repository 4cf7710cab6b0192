/** Why a project's chats are not listed while its folder is away. The window keeps those that it had, and asks again by itself. */
export const FOLDER_AWAY = "Missing folders are read again when they are back.";
