// Values of the navigation page that the company may want to change.
import { settings } from '#utils/settings'

const METRES_PER_DEGREE = 111_195

/** Metres per degree over the plantations, for points close together. */
export const METRES_PER_LAT = METRES_PER_DEGREE
export const METRES_PER_LNG = METRES_PER_DEGREE * Math.cos((settings.centre.lat * Math.PI) / 180)

/** Lots' edges in the road graph, in metres: so near a road, the road is the way; so near each other, lots are joined. */
export const LOT_EDGES = { besideRoad: 30, betweenLots: 25, shortestRoadPiece: 10 }

/** Learned tracks: how far a start or a destination may lie from the first or last of them, in metres. */
export const LEARNED_REACH = 500

/** Outside service that finds routes on all roads: the same server answers in its form where none is set. */
export const directionsService = { address: '', token: '' }

/** Farther from the route than this, in metres … */
export const OFF_ROUTE_THRESHOLD = 50
/** … for so many fixes: a new route is computed from there … */
export const OFF_ROUTE_CONSECUTIVE = 4
/** … but not again within this time, in ms. */
export const REROUTE_COOLDOWN = 15_000

/** A sentence that comes sooner after the last one began is left out, in ms: nobody follows two at once. */
export const SPEECH_COOLDOWN = 2500

/** Numbers that are free everywhere in the country; and how a position is sent, so that every phone opens it on a map. */
export const EMERGENCY = {
  numbers: [
    ['115', 'Cấp cứu'],
    ['114', 'Cháy, cứu nạn'],
    ['113', 'Công an'],
  ],
  mapLink: 'https://maps.google.com/?q=',
} as const
