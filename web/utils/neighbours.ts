// Members that are called here and built elsewhere later. Whoever builds a module takes its lines out of this file.
import type {} from './modules'

declare module './modules' {
  interface Modules {
    // ---- the attendance page (`diemdanh/README.md`)

    /** Enrols the face of a person; without `unit` the person's unit is looked up. */
    selectEnrollEmployee: (id: string, name: string, code: string, department: string, unit?: object) => unknown

    // ---- the garden-and-yield page: its frame hands each module a context of getters (`sanluong/context`)

    /** May the person see the routes of the latex vehicles? */
    _coQuyenLoTrinhXe: () => boolean
  }
}
