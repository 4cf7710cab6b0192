export const NOT_TURNED_ON = "Wren is not turned on for this account.";
