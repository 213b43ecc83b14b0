// Values of the waste-water page that the company may change.
import { areas } from '#records/factories'

/** The automatic stations: shown also before they have sent anything. */
export const stations: Record<string, { name: string; at: [lat: number, lng: number] }> = {
  'NT-VELOA': { name: `Trạm nước thải ${areas.A01}`, at: [11.2271, 106.8002] },
  'NT-MORITH': { name: `Trạm nước thải ${areas.A02}`, at: [11.1767, 106.7598] },
}

/** Minutes between two looks at the dashboard and the alerts. */
export const REFRESH_MINUTES = 5
/** Minutes after which a live picture stops by itself. */
export const LIVE_MINUTES = 5
/** The longest pause, in minutes, between two hits of one episode. */
export const EP_GAP_MIN = 5
/** A module that defines the camera server's player `video-stream`; '' for our own. */
export const VIDEO_PLAYER = ''

/** Pictures below the station map, beside those of all maps. */
export const OVERLAYS = ['World_Transportation', 'World_Boundaries_and_Places'].map(
  (name) => `https://server.arcgisonline.com/ArcGIS/rest/services/Reference/${name}/MapServer/tile/{z}/{y}/{x}`,
)
