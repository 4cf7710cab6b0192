/** SomaFM's live streams. The first station is the one that plays, and the others stand in when it can't be had. */

const STATIONS = ["defcon", "beatblender", "thetrip", "groovesalad"];
const MIRRORS = ["ice1", "ice2", "ice4", "ice5", "ice6"].map((host) => `https://${host}.somafm.com`);
const MIRRORS_PER_STATION = 2;
const BITRATE = 256;

/** The addresses in the order to try. The mirrors go round across the stations, so a dead one is not tried twice in a row. */
export function playlist(): string[] {
  return STATIONS.flatMap((station) => Array<string>(MIRRORS_PER_STATION).fill(station)).map(
    (station, at) => `${MIRRORS[at % MIRRORS.length]}/${station}-${BITRATE}-mp3`,
  );
}
