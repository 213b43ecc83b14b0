// Values of the traceability modules that are the company's to confirm.

/** Storage compartments are numbered up to here. */
export const COMPARTMENTS = 40

/** Customs code of latex, as statements declare it. The settings have that of block rubber. */
export const LATEX_HS = '4001.10'
