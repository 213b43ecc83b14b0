// Verdicts of the deforestation screening, kept in `app_settings` and written by the server alone.

/** Document of the company's own garden; partners have one each, named by their id behind the prefix. */
export const GARDEN_SCREENING = 'eudrWhisp'
export const PARTNER_SCREENING = 'eudrTollWhisp_'

export interface Verdict {
  /** "high": forest loss suspected after the cut-off date. */
  risk: 'high' | 'low'
  /** Digest of the outlines that were screened (`shapesOf`): the verdict says nothing about others under the same code. */
  shape: string
}

export interface ScreeningDocument {
  /** By plot id; of a partner's plots by code. */
  results?: Record<string, Verdict>
  summary?: {
    /** Plots that were screened, with suspicion and without; those left out for lack of an outline. */
    total: number
    red: number
    green: number
    skipped: number
    checkedAt: string
  }
}

/** Documents of `app_settings` with the plots of a processing partner, named by the partner's id behind this. */
export const PARTNER_PLOTS = 'eudrTollGeo_'
