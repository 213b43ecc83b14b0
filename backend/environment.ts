// Settings may stand in the file `.env` of the project's folder, one `NAME=value` a line. What is set already goes first.
// Import this before what reads them, `utils/settings` among them.
import { existsSync } from 'node:fs'

if (existsSync('.env')) process.loadEnvFile('.env')

const names = {
  companyName: 'COMPANY_NAME',
  groupName: 'GROUP_NAME',
  mailDomain: 'MAIL_DOMAIN',
  supportPhone: 'SUPPORT_PHONE',
  supportEmail: 'SUPPORT_EMAIL',
}
const set = Object.entries(names).map(([key, name]) => [key, process.env[name]] as const)
process.env.COMPANY_SETTINGS = JSON.stringify(Object.fromEntries(set.filter(([, value]) => value)))
