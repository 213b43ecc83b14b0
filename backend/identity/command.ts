// `npm run password -- NAME`: who has no other way in gets a new password from the machine itself, also while people work.
import '#backend/environment'
import { randomBytes } from 'node:crypto'
import { existsSync } from 'node:fs'
import { join } from 'node:path'
import { accountEmail } from '#utils/account/identity'
import { openAccounts } from './accounts'
import { TERMINAL } from './contract'

const email = accountEmail(process.argv[2] ?? 'admin')
const file = join(process.env.DATA_DIR || 'data', 'identity.db')
if (!existsSync(file)) {
  console.error(`  There are no accounts in ${file}: is DATA_DIR right?`)
  process.exit(1)
}

const accounts = openAccounts({ file })
const account = accounts.getByEmail(email)
if (account) {
  const password = randomBytes(9).toString('base64url')
  await accounts.update(account.uid, { password, passwordBy: TERMINAL, lockedUntil: 0 })
  console.log(`  ${email} signs in with ${password}, and then chooses a password of his own.
  After many wrong tries the sign-in is closed for a quarter of an hour, or until the server is started again.`)
} else console.error(`  There is no account ${email}.`)
accounts.close()
