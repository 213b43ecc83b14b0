// Values of the traceability modules that are the company's to confirm.

/** A typed truck of coagulum: DRC in percent that cannot be right outside of it, and what one truck carries at most. */
export const DRC_MIN = 5
export const DRC_MAX = 95
export const KG_MAX = 40_000 // kg
/** DRC of coagulum as it usually is: outside of it somebody confirms. */
export const DRC_USUAL = [25, 75] as const

/** Storage compartments are numbered up to here. */
export const COMPARTMENTS = 40

/** Customs code of latex, as statements declare it. The settings have that of block rubber. */
export const LATEX_HS = '4001.10'
