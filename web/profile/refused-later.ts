// What an earlier visit saved without a network: the database client sends it now, takes it back where the server refuses it,
// and tells that to its other tabs alone, through the device's store. A frame of this page hears it like one of them.
import { showDayTime } from '#utils/dates'
import { untilPageStands } from './late-answers'
import { notify } from '#utils/notify'
import { reasonOf } from '#utils/reason'

/** Under such a key the client keeps the state of one write until it is settled. */
const WRITE = 'firestore_mutations_'
interface State {
  state: 'pending' | 'acknowledged' | 'rejected'
  updateTimeMs: number
  error?: { code: string; message: string }
}

function leftWrites() {
  try {
    const mine = Object.entries(localStorage).filter(([key]) => key.startsWith(WRITE))
    return new Map(mine.map(([key, value]) => [key, (JSON.parse(value as string) as State).updateTimeMs]))
  } catch {
    return new Map<string, number>() // the device keeps nothing
  }
}

function listen(left: ReadonlyMap<string, number>) {
  const frame = document.createElement('iframe')
  frame.hidden = true
  document.body.append(frame)
  const ear = frame.contentWindow!
  ear.localStorage.getItem(WRITE) // who never asked the store hears nothing of it
  const refused = new Set<string>()
  ear.addEventListener('storage', ({ key, newValue }) => {
    const at = left.get(key ?? '')
    if (!at || !newValue) return
    const { state, error } = JSON.parse(newValue) as State
    if (state !== 'rejected') return
    refused.add(showDayTime(new Date(at)))
    const reason = reasonOf(Object.assign(new Error(error?.message), error))
    const times = [...refused].join(', ')
    const text = `Máy chủ từ chối số liệu đã lưu trên máy lúc ${times}: ${reason} Trang hiện số của máy chủ: hãy kiểm tra và nhập lại.`
    void untilPageStands().then(() => notify(text, 'error'))
  })
}

const left = leftWrites()
if (left.size) listen(left)
