// Members that are called here and built elsewhere later. Whoever builds a module takes its lines out of this file.
import type { Checkin, CheckinMethod } from '#records/checkins'
import type { FaceMatch } from '#records/faces'
import type {} from './modules'

declare module './modules' {
  interface Modules {
    // ---- the attendance page (`diemdanh/README.md`)

    /** `taken`: a photo of earlier, with its own time and place, and the id of the record that it becomes. */
    saveCheckin: (
      person: FaceMatch['employee'],
      method: CheckinMethod,
      photo?: Blob,
      confidence?: number,
      taken?: {
        documentId: string
        at: Date
        place: Checkin['location'] | null
        by: { uid: string; name: string }
      },
    ) => Promise<unknown>
    /** Stores the photo of a check-in and answers its address; the same id replaces the same photo. */
    uploadEvidence: (photo: Blob, id: string) => Promise<string>
    syncGpsQueue: () => Promise<unknown>
    syncGpsEventsQueue: () => Promise<unknown>
    syncOfflinePatrols: () => Promise<unknown>
    /** Draws the reports anew from what is stored. */
    loadReportData: () => unknown

    // ---- the garden-and-yield page: its frame hands each module a context of getters (`sanluong/context`)

    /** May the person see the routes of the latex vehicles? */
    _coQuyenLoTrinhXe: () => boolean
  }
}
