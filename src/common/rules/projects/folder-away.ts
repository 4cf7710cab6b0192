/** Why a project's chats are not listed while its folder is away. */
export const FOLDER_AWAY = "Missing folders are read again when they are back.";
