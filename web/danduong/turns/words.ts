// The manoeuvres of a route in Vietnamese, as they are shown and spoken, with their icons and arrows.
import { thisMoment, timeOf } from '#utils/dates'
import { round, showNumber } from '#utils/numbers'

type Table = Record<string, string>

/**
 * The first entry with a word in the sentence wins. 't-intersection' has to come before
 * 'intersection', which it contains, or a three-way crossing would be called a four-way one.
 */
const places: [words: string[], context: string][] = [
  [['t-intersection'], 'tại ngã ba'],
  [['intersection', 'crossroad'], 'tại ngã tư'],
  [['junction'], 'tại ngã ba'],
  [['traffic light', 'signal'], 'tại đèn đỏ'],
]
/**
 * Looked up by the exact modifier, unlike the icon tables that are searched for contained words.
 */
const turns: Table = {
  left: 'Rẽ trái',
  right: 'Rẽ phải',
  'sharp left': 'Rẽ gắt trái',
  'sharp right': 'Rẽ gắt phải',
  'slight left': 'Rẽ nhẹ trái',
  'slight right': 'Rẽ nhẹ phải',
  straight: 'Đi thẳng',
  uturn: 'Quay đầu',
}
/**
 * Keys come from the route data. A plain lookup would also find inherited members such as
 * 'constructor'; this gives undefined for them, so the callers' `??` fallbacks apply.
 */
const own = (table: Table, key: string) => (Object.hasOwn(table, key) ? table[key] : undefined)

function actionOf(instruction: string, type: string, modifier: string) {
  switch (type) {
    case 'depart':
      return 'Bắt đầu di chuyển'
    case 'turn':
    case 'end of road':
      // A missing or unknown modifier still gives a usable text.
      return own(turns, modifier) ?? 'Đi tiếp'
    case 'merge':
      return own({ left: 'Nhập làn trái', right: 'Nhập làn phải' }, modifier) ?? 'Nhập làn'
    case 'fork':
      // Only the exact 'left' and 'right' name a side; 'slight left' falls to the general wording.
      return own({ left: 'Rẽ nhánh trái', right: 'Rẽ nhánh phải' }, modifier) ?? 'Đi theo nhánh'
    case 'roundabout':
    case 'rotary': {
      // Needs a number with its English ending right before "exit": "Take the 3rd exit" gives 3.
      // Without one, only entering the roundabout is announced.
      const exit = /(\d+)(?:st|nd|rd|th)\s+exit/i.exec(instruction)
      return exit ? `Vòng xuyến, lối ra ${exit[1]}` : 'Vào vòng xuyến'
    }
    case 'continue':
    case 'new name':
      return 'Tiếp tục thẳng'
    default:
      return 'Đi thẳng'
  }
}

/** The road that an instruction of the directions service names. */
export const extractRoadName = (instruction = '') =>
  /(?:onto|on)\s+(.+?)(?:\s+toward|\s*$)/i.exec(instruction)?.[1] ?? /\bvào\s+(.+?)\s*$/i.exec(instruction)?.[1] ?? ''

/**
 * Builds the text from an action and at most one addition: a crossing or the road's end if there
 * is one, otherwise the road's name.
 */
export function translateInstructionDisplay(instruction: string | undefined, type = '', modifier = ''): string {
  if (!instruction) return 'Đi thẳng'
  // Comes before the search for crossings, so that an address in the arrival text adds nothing.
  if (type === 'arrive')
    return own({ left: 'Đến nơi - bên trái', right: 'Đến nơi - bên phải' }, modifier) ?? 'Đã đến nơi'
  const said = instruction.toLowerCase()
  // A crossing named in the sentence goes before 'cuối đường'. For other types without a crossing
  // this is false, and the road is tried.
  const place =
    places.find(([words]) => words.some((word) => said.includes(word)))?.[1] ?? (type === 'end of road' && 'cuối đường')
  const action = actionOf(instruction, type, modifier)
  if (place) return `${action} ${place}`
  // The name ends before " toward": "Turn left onto Main Street toward Town" gives Main Street.
  const road = /(?:onto|on)\s+(.+?)(?:\s+toward|\s*$)/i.exec(instruction)?.[1]
  return road ? `${action} vào ${road}` : action
}

/**
 * There is no 'straight' here; `getShortInstruction` then falls back to 'đi tiếp'.
 */
const spokenTurns: Table = {
  left: 'rẽ trái',
  right: 'rẽ phải',
  'sharp left': 'rẽ gấp trái',
  'sharp right': 'rẽ gấp phải',
  'slight left': 'rẽ nhẹ trái',
  'slight right': 'rẽ nhẹ phải',
  uturn: 'quay đầu',
}
/** As it is spoken ahead of the turn. */
export function getShortInstruction(type = '', modifier = ''): string {
  // Built anew at each call because two of its values depend on the modifier.
  const table: Record<string, string | undefined> = {
    turn: own(spokenTurns, modifier),
    roundabout: 'vào vòng xuyến',
    fork: own({ left: 'đi nhánh trái', right: 'đi nhánh phải' }, modifier),
    arrive: 'đến đích',
  }
  // Covers two cases: a type without a row, and a known type whose modifier gave undefined.
  return (Object.hasOwn(table, type) && table[type]) || 'đi tiếp'
}

/** The first entry whose words the modifier contains. */
const containing = <Value>(table: [words: string, value: Value][], modifier: string) =>
  table.find(([words]) => modifier.includes(words))?.[1]

/**
 * Searched from the top by `containing`, so the sharp and slight entries must stay above plain
 * 'left' and 'right', which they contain.
 */
const turnIcons: [string, string][] = [
  ['sharp left', '↩️'],
  ['sharp right', '↪️'],
  ['slight left', '↖️'],
  ['slight right', '↗️'],
  ['left', '⬅️'],
  ['right', '➡️'],
]
export function getTurnIcon(type: string, modifier: string): string {
  if (type === 'turn' || type === 'end of road') return containing(turnIcons, modifier) ?? '⬆️'
  // A fork without 'left' in its modifier, even an empty one, is drawn to the right.
  if (type === 'fork') return modifier.includes('left') ? '↖️' : '↗️'
  return own({ roundabout: '🔄', rotary: '🔄', arrive: '🏁', depart: '🚗', merge: '↗️' }, type) ?? '⬆️'
}

const stepIcons: Table = {
  depart: '🚗',
  arrive: '🏁',
  'turn-left': '⬅️',
  'turn-right': '➡️',
  'turn-slight-left': '↖️',
  'turn-slight-right': '↗️',
  'turn-sharp-left': '↩️',
  'turn-sharp-right': '↪️',
  merge: '🔀',
  fork: '🔱',
  roundabout: '🔄',
  rotary: '🔄',
  waypoint: '📍',
  'end of road': '⏹️',
}
export const getStepIcon = (key: string): string => own(stepIcons, key) ?? '⬆️'

/** In the navigation panel's list, by the kind of the manoeuvre. */
export const panelIcon = (type = ''): string =>
  own({ turn: '↪️', depart: '🚗', arrive: '🏁', merge: '↗️', fork: '🔀', roundabout: '🔄', continue: '⬆️' }, type) ??
  '➡️'

const nextIcons: Table = {
  left: '⬅️',
  right: '➡️',
  'sharp left': '↩️',
  'sharp right': '↪️',
  'slight left': '↖️',
  'slight right': '↗️',
  uturn: '🔄',
  roundabout: '🔃',
  rotary: '🔃',
  arrive: '🏁',
  merge: '↗️',
  fork: '↗️',
  'end of road': '⬅️',
}
/** In the preview of the turn after the next. */
export function nextTurnIcon(type = '', modifier = ''): string {
  // For these three types the direction says more than the kind, so the modifier is the key.
  const key = ['turn', 'end of road', 'fork'].includes(type) ? modifier : type
  const plain = ['straight', 'depart', 'continue', 'new name'].includes(key)
  // First the key, then the modifier: 'merge' with 'left' shows the merge icon, while a type
  // missing from the table with 'right' still shows a right arrow.
  return plain ? '⬆️' : (own(nextIcons, key) ?? own(nextIcons, modifier) ?? '⬆️')
}

export interface TurnArrow {
  glyph: 'arrow' | 'roundabout' | 'flag'
  /** Degrees clockwise; the arrow points to the right by itself. */
  rotation: number
  /** The colour of the turn card. */
  state?: 'turn-left' | 'turn-right' | 'roundabout' | 'arrive'
}
/**
 * Degrees clockwise from pointing right: 180 is left, 90 is down, -90 up, and -135 up and to the
 * left. The longer words stand first here too, since 'sharp left' contains 'left'.
 */
const arrows: [string, [rotation: number, state?: TurnArrow['state']]][] = [
  ['sharp left', [135, 'turn-left']],
  ['sharp right', [45, 'turn-right']],
  ['slight left', [-135, 'turn-left']],
  ['slight right', [-45, 'turn-right']],
  ['left', [180, 'turn-left']],
  ['right', [0, 'turn-right']],
  ['uturn', [90]],
]
export function turnArrow(type = '', modifier = ''): TurnArrow {
  if (type === 'roundabout' || type === 'rotary') return { glyph: 'roundabout', rotation: 0, state: 'roundabout' }
  if (type === 'arrive') return { glyph: 'flag', rotation: 0, state: 'arrive' }
  const turning = ['turn', 'end of road', 'fork'].includes(type)
  // No entry found, as for 'straight', or a type that does not turn: the arrow points up, for a
  // merge up and to the right. Neither has a state, so the card gets no extra class.
  const [rotation, state] = (turning && containing(arrows, modifier)) || [type === 'merge' ? -45 : -90]
  return { glyph: 'arrow', rotation, state }
}

/** Percent of the way to the turn that is still ahead; a full bar when its length is not known. */
export const turnProgress = (currentDistance: number, initialDistance: number) =>
  initialDistance > 0 ? Math.max(0, Math.min(100, (100 * currentDistance) / initialDistance)) : 100

/** "350 m", "1,2 km". */
export const formatDistance = (metres: number) =>
  metres < 995
    ? `${Math.round(metres < 100 ? metres : metres / 10) * (metres < 100 ? 1 : 10)} m`
    : `${showNumber(round(metres / 1000, metres < 9950 ? 1 : 0))} km`

/** The time of day after so many minutes, "HH:MM". */
export const clockIn = (minutes: number, now = thisMoment()) => timeOf(new Date(now.getTime() + minutes * 60_000))

/** "< 1 phút", "12 phút", "1h 5 phút". */
export function formatDuration(seconds: number) {
  // Rounded before it is split, so 3599 seconds become 60 minutes and read "1h 0 phút", never "60
  // phút". From 30 seconds on it is one minute.
  const minutes = Math.round(seconds / 60)
  if (minutes < 1) return '< 1 phút'
  return minutes < 60 ? `${minutes} phút` : `${Math.floor(minutes / 60)}h ${minutes % 60} phút`
}

/** On roads between the lots, in metres per second: some 30 km/h. */
export const USUAL_SPEED = 8.33
/** How long a distance takes. */
export const formatTime = (metres: number) => formatDuration(metres / USUAL_SPEED)
