// The server minds itself: a copy every night, and administrators hear of what is wrong with the machine.
import { spawn } from 'node:child_process'
import { once } from 'node:events'
import { resolve } from 'node:path'
import { COPYING, describeState, stateOf, troublesOf } from '#backend/copies/state'
import { sendPush } from '#backend/outside/push'
import type { Backend } from '#backend/services'
import { USER_NOTIFICATIONS, type UserNotification } from '#records/notices'
import { isEmployed, PERSONNEL } from '#records/personnel'
import { byAnyClock, daily, every } from './index'

/** In a process of its own, which reads the whole disk while this one answers. */
daily(COPYING, '01:00', async ({ dataDir }) => {
  if (!dataDir) return
  const command = ['--import', 'tsx', `${import.meta.dirname}/../copies/command.ts`, 'nightly']
  const child = spawn(process.execPath, command, {
    cwd: import.meta.dirname,
    env: { ...process.env, DATA_DIR: resolve(dataDir) },
    stdio: ['ignore', 'ignore', 'pipe'],
  })
  let said = ''
  child.stderr.on('data', (text) => (said += String(text)))
  const [code] = (await once(child, 'close')) as [number | null]
  if (code !== 0) throw new Error(said.trim() || 'The copy was broken off')
})

/** Account ids of those who administer the suite. */
export const administrators = ({ documents }: Backend) =>
  documents
    .list(PERSONNEL)
    .flatMap(({ id, data }) => (isEmployed(data) && (data.role === 'admin' || data.isAdmin === true) ? id : []))

/** One notice for each administrator, which always tells the present state; new when something is wrong. */
function tell(backend: Backend, text: string, isNew: boolean) {
  const { documents } = backend
  const admins = administrators(backend)
  documents.commit(
    admins.map((userId) => {
      const path = `${USER_NOTIFICATIONS}/server-${userId}`
      const read = !isNew && (documents.get<UserNotification>(path)?.read ?? true)
      const notice = { title: 'Máy chủ', body: text, type: isNew ? 'warning' : 'info', createdAt: new Date(), read }
      return { set: path, data: { ...notice, userId } satisfies UserNotification }
    }),
  )
  return admins
}

daily('server state', '06:30', async (backend) => {
  const state = await stateOf(backend)
  if (state) tell(backend, describeState(state), troublesOf(state).length > 0)
})

/** What they were told. */
let known = new Set<string>()
every('server troubles', 10, async (backend) => {
  const state = await stateOf(backend)
  if (!state) return
  // Figures change, the trouble stays the same.
  const troubles = new Map(troublesOf(state).map((text) => [text.replace(/[\d.,]+/g, ''), text]))
  const fresh = [...troubles].filter(([kind]) => !known.has(kind)).map(([, text]) => text)
  known = new Set(troubles.keys())
  if (!fresh.length) return
  for (const text of fresh) console.warn(`[server] ${text}`)
  const to = tell(backend, describeState(state), true)
  await sendPush(backend, { to, title: 'Máy chủ cần xem ngay', body: fresh.join('\n'), data: { type: 'SERVER' } })
})

for (const name of [COPYING, 'server state', 'server troubles']) byAnyClock.add(name)
