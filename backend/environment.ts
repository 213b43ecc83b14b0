// Settings may stand in the file `.env` of the project's folder, one `NAME=value` a line. What is set already goes first.
// Import this before what reads them, `utils/settings` among them.
import { existsSync } from 'node:fs'

if (existsSync('.env')) process.loadEnvFile('.env')

const names = {
  companyName: 'COMPANY_NAME',
  groupName: 'GROUP_NAME',
  brandName: 'BRAND_NAME',
  shortName: 'SHORT_NAME',
  gardenCertificate: 'GARDEN_CERTIFICATE',
  mailDomain: 'MAIL_DOMAIN',
  supportPhone: 'SUPPORT_PHONE',
  supportEmail: 'SUPPORT_EMAIL',
}
const set = Object.entries(names).map(([key, name]) => [key, process.env[name]] as const)
/** Else labels and declarations of an own company would bear the sample's names and certificate. */
const own = process.env.COMPANY_NAME
const called = own ? { brandName: own, operatorName: own, shortName: '', gardenCertificate: '' } : {}
process.env.COMPANY_SETTINGS = JSON.stringify({ ...called, ...Object.fromEntries(set.filter(([, value]) => value)) })
