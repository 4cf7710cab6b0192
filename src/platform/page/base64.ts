import type { Base64 } from "../../common/rules/plain-data.ts";

const CHUNK = 0x8000;

export const base64: Base64 = {
  encode(bytes) {
    let text = "";
    for (let from = 0; from < bytes.length; from += CHUNK) {
      text += String.fromCharCode(...bytes.subarray(from, from + CHUNK));
    }
    return btoa(text);
  },
  decode(text) {
    const characters = atob(text);
    const bytes = new Uint8Array(characters.length);
    for (let index = 0; index < characters.length; index++) bytes[index] = characters.charCodeAt(index);
    return bytes;
  },
};
