/** Points [seconds, value], the times rising; values are speeds in km/h or headings in degrees. */
export type DriveProfile = [seconds: number, value: number][];

/** "0:0,10:50,60:50,70:0" speeds up to 50 km/h in 10 s and stops at 70 s. Null when the text is no profile. */
export function parseSpeedProfile(text: string | null | undefined): DriveProfile | null {
  const profile = parseHeadingProfile(text);
  return profile?.every(([, kph]) => kph >= 0) ? profile : null;
}

export function parseHeadingProfile(text: string | null | undefined): DriveProfile | null {
  if (!text) return null;
  const points = text.split(',').map(part => part.split(':').map(Number));
  const isProfile =
    points.length >= 2 &&
    points.every(
      (point, i) =>
        point.length === 2 && point.every(Number.isFinite) && (i === 0 || point[0] > points[i - 1][0]),
    );
  return isProfile ? (points as DriveProfile) : null;
}

/** The value at that time; the last one holds on. */
export function profileAt(profile: DriveProfile, seconds: number): number {
  const i = profile.findIndex(([time]) => time >= seconds);
  // Before the first point, or at -1 behind the last.
  if (i <= 0) return profile.at(i)![1];
  const [t0, v0] = profile[i - 1];
  const [t1, v1] = profile[i];
  return v0 + ((v1 - v0) * (seconds - t0)) / (t1 - t0);
}

/** How fast the value changes, per second. */
export function profileRate(profile: DriveProfile, seconds: number): number {
  const i = profile.findIndex(([time]) => time > seconds);
  if (i <= 0) return 0;
  const [t0, v0] = profile[i - 1];
  const [t1, v1] = profile[i];
  return (v1 - v0) / (t1 - t0);
}
