// Members that are called here and built elsewhere later. Whoever builds a module takes its lines out of this file.
import type { Checkin, CheckinMethod } from '#records/checkins'
import type { FaceMatch } from '#records/faces'
import type { PlanningLink } from '#records/planning'
import type {} from './modules'

declare module './modules' {
  interface Modules {
    // ---- the attendance page (`diemdanh/README.md`)

    /** Waits for the face models; false when they cannot be had. */
    faceModelsReady: () => Promise<boolean>
    recognizeFaceFromImage: (picture: HTMLImageElement | HTMLCanvasElement) => Promise<FaceMatch>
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

    // ---- the garden-and-yield page: its frame hands each module a context of getters (`sanluong/context`)

    /** May the person see the routes of the latex vehicles? */
    _coQuyenLoTrinhXe: () => boolean

    SanluongQuyHoach: {
      init: (context: object) => unknown
      open: () => unknown
      render: () => unknown
      load: (force?: boolean) => Promise<unknown>
      /** False after a failed load. */
      isLoaded: () => boolean
      getLinks: () => PlanningLink[]
    }
    SanluongDuBao: { init: (context: object) => unknown; render: () => unknown; open: () => unknown }
    SanluongTheoDoi: {
      init: (context: object) => unknown
      open: (force?: boolean) => unknown
      render: () => unknown
      load: (year: number, force?: boolean) => Promise<unknown>
      taiThuc: (year: number) => Promise<unknown>
    }
    SanluongTdImport: {
      init: (context: object) => unknown
      parse: (file: File) => Promise<TrackingWorkbook>
      commit: () => Promise<{ nam: number; soNgay: number; soLo: number }>
    }
    SanluongQhImport: {
      init: (context: object) => unknown
      parse: (file: File) => Promise<PlanningWorkbook>
      theoNam: () => { nam?: number | string; soLo: number; dt: number; soDA: number }[]
      commit: (
        progress?: (done: number, total: number) => void,
      ) => Promise<{ duAn: number; links: number; xoa: number }>
    }

    /** Who may see which personnel files. */
    loadHrAccess: () => Promise<unknown>
    /** The workforce's tree of units, and its selects, after a change of units or reception points. */
    buildWkTree: () => unknown
    fillWkDropdowns: () => unknown
  }
}

export interface TrackingWorkbook {
  nam: number
  /** Last day with figures. */
  ngayCuoi: string
  stat: { soNgay: number; soLo: number; khopLo: number; khCty: number; thCty: number }
  curve: unknown[] | Record<string, unknown>
  mua: Record<string, unknown>
  lechMa: string[]
  boQua: number
}
export interface PlanningWorkbook {
  stat: { soDuAn: number; soLink: number; soLo: number; soLoKhop: number; dtTong: number; dtConLai: number }
  issues: { khongCoLo: string[]; gop: unknown[] }
}
