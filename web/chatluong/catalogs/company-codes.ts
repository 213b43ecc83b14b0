// The company's own codes of its ISO documents, for the heads of screens and prints.
import { COMPANY_PROFILE } from '#records/laboratory-assurance'
import { labSetting, readSettings } from '#chatluong/frame/setting'

const codes = labSetting<Record<string, string>>('qlclDocCodes', () => ({}))

export const loadCompanyCodes = () => readSettings(COMPANY_PROFILE, ({ docCodes }) => codes.take(docCodes))

/** '' for a document that the company has no code for. */
export const companyCode = (name: string) => codes.value[name] ?? ''
