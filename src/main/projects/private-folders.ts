const PRIVATE_AT_HOME = ["Library", "Music", "Movies", "Pictures"];
const MEDIA_LIBRARY = /\.(?:photos?|music|tv|imovie|ap)library$/i;

/** A look inside one of these makes macOS ask the user for access in the app's name. */
export function isPrivateMediaFolder(parent: string, name: string, home: string): boolean {
  return MEDIA_LIBRARY.test(name) || (parent === home && PRIVATE_AT_HOME.includes(name));
}
