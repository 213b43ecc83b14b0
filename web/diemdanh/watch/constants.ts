// What the company may want to change about watching guards and the people in the field.

/** Each lot of the viewer's farm is a work zone, metres around its middle; so many of them are listed and drawn. */
export const ZONE_RADIUS = 200
export const MOST_ZONES = 50

/** Where the map opens without lots and without an own position. */
export const FIRST_ZOOM = 13
/** Lots are named from here on. */
export const LABEL_ZOOM = 20

/** Guards' signals are judged anew so often, in ms: a silent telephone turns lost by itself. */
export const REFRESH_MS = 30_000
/** What guards report is drawn together after so many ms. */
export const DRAW_MS = 2000

/** By which the ways of guards are told apart. */
export const SECURITY_COLORS = [
  '#2563eb',
  '#dc2626',
  '#16a34a',
  '#d97706',
  '#9333ea',
  '#0891b2',
  '#db2777',
  '#65a30d',
  '#ea580c',
  '#4f46e5',
]

/** A silence is a lost signal when the person is so far away afterwards. */
export const LOST_SIGNAL = { ms: 300_000, metres: 250 }
/** Who stays so near for so long has stopped. */
export const STANDSTILL = { ms: 300_000, metres: 35 }
/** A live point farther than this from the one before begins no line: the way is read anew. */
export const JUMP = { ms: 60_000, metres: 1000 }
/** The way is read anew so long after a jump or an upload, in ms: more may follow. */
export const RELOAD_MS = 2000
/** The length, stops and end of a way that is followed live are those of its last reading, in ms. */
export const REREAD_MS = 300_000

/** Positions are deleted for so many days at once. */
export const MOST_DAYS = 92

/** The own position is recorded no more often than this, and only after so many metres. */
export const OWN_PACE = { ms: 60_000, metres: 20, askAgain: 300_000 }
