// Who places the goods on the market, and from which country, as the company has set it. What nobody has entered stays empty:
// it would stand in declarations.
import { EudrCompliance } from '#eudr/compliance'
import type { EudrOperator } from '#records/channels'
import { settings } from '#utils/settings'

/** `stored`: the document `EUDR_SETTINGS`. */
export const operatorOf = (stored: Partial<EudrOperator> | null | undefined): EudrOperator => ({
  operatorName: settings.operatorName,
  eori: '',
  address: '',
  country: '',
  hsCode: '4001.22',
  certificate: '',
  cutoffYear: EudrCompliance.DEFAULT_CUTOFF_YEAR,
  ddsStampOnExport: false,
  ...stored,
})
