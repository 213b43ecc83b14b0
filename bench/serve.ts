// A server on a company of its own, to play with and to measure on: npx tsx bench/serve.ts PORT [years] [folder]
// `years` of large factories, gardens and offices, 0 for the sample company alone; many take minutes to make. Another server
// may have a copy of the folder. Its process ends it: what it prints last is the id for `kill`.
import { mkdtempSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { PASSWORD } from '#e2e/browser'
import { companyIn } from './company'

const [port = '0', years = '0', folder = mkdtempSync(join(tmpdir(), 'company-'))] = process.argv.slice(2)
const { url } = await companyIn(folder, { port: Number(port), years: Number(years) })
console.log(`${url} · ${folder} · admin, sanxuat, doitruong … “${PASSWORD}” · ${process.pid}`)
