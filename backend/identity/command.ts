// `npm run password -- NAME`: who has no other way in gets a new password from the machine itself, also while people work.
// `npm run password -- NAME weighing`, or `purchase`: so does the program of a station, whose account this makes.
import '#backend/environment'
import { randomBytes } from 'node:crypto'
import { existsSync } from 'node:fs'
import { join } from 'node:path'
import { accountEmail } from '#utils/account/identity'
import { openAccounts } from './accounts'
import { isEmail, STATION_TYPES, TERMINAL } from './contract'

const [name = 'admin', station] = process.argv.slice(2)
const email = accountEmail(name)
const file = join(process.env.DATA_DIR || 'data', 'identity.db')
if (!existsSync(file)) {
  console.error(`  There are no accounts in ${file}: is DATA_DIR right?`)
  process.exit(1)
}

const accounts = openAccounts({ file })
const account = accounts.getByEmail(email)
const password = randomBytes(9).toString('base64url')

async function forStation(userType: string) {
  if (!STATION_TYPES.some((type) => type === userType)) return `A station is one of these: ${STATION_TYPES.join(', ')}.`
  if (!isEmail(email)) return `${email} is no address: name the station in plain letters and digits.`
  if (!account) await accounts.create({ email, password, claims: { userType } })
  else if (account.claims.userType === userType) await accounts.update(account.uid, { password, lockedUntil: 0 })
  else return `${email} is somebody else's account: give the station another name.`
  return `The station's program signs in as ${email} with ${password}; an older password is no longer good.`
}

if (station) console.log(`  ${await forStation(station)}`)
else if (account) {
  await accounts.update(account.uid, { password, passwordBy: TERMINAL, lockedUntil: 0 })
  console.log(`  ${email} signs in with ${password} and then chooses a password of his own.
  After many wrong tries the sign-in is closed for a quarter of an hour, or until the server is started again.`)
} else console.error(`  There is no account ${email}.`)
accounts.close()
