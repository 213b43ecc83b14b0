// Nobody approves, signs, files, closes or pays what he has not read: a colleague may have changed it since the page showed
// it. He is told what is new, the page shows it, and his next press counts.
import { inWords } from './both-told'
import { saySame } from './merge'

/** The fields that he goes by, as people call them. */
type Names<Read> = { readonly [Field in keyof Read]?: string }

/** Which of them say something else by now, with what stands there where that is short. */
const unreadOf = <Read extends object>(shown: Read, stored: object, names: Names<Read>): string[] =>
  Object.entries(names as Record<string, string>).flatMap(([field, name]) => {
    const [before, now] = [shown, stored].map((one) => (one as Record<string, unknown>)[field])
    if (saySame({ [field]: before }, { [field]: now })) return []
    const words = inWords(now)
    return words ? `${name} (${words})` : name
  })

/**
 * Fails where the record says something else than the person was `shown`, without `names` in any of its fields. What he
 * is told of stands in `shown` from then on: who draws from it shows it, and the next press goes by it.
 */
export function refuseUnread<Read extends object>(shown: Read, stored: object, names?: Names<Read>) {
  const unread = names && unreadOf(shown, stored, names)
  if (unread ? !unread.length : saySame({ ...shown, id: '' }, { ...stored, id: '' })) return
  for (const field in names) shown[field] = (stored as Read)[field]
  throw new Error(`người khác vừa sửa ${unread?.join(', ') || 'hồ sơ này'}. Xem lại rồi bấm lần nữa.`)
}
