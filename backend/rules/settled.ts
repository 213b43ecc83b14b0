// What is settled stays, whoever writes: `keepsSettled(ask, lotSettled)` with the rule that forms and operations ask too.
// The refusal names what holds the record, and ends the rule: ask it last.
import { mayBecome, type SettledRule } from '#utils/documents/settled'
import type { Ask } from './index'
import { changed } from './people'
import { insist, noteUnless } from './refusal'

/** For records without a bin: the mark would free what is settled, while everybody still sees and counts them. */
export const isUnmarked = ({ doc, next }: Ask) =>
  noteUnless(!next?.deletedAt || !!doc?.deletedAt, 'marked as deleted, without a bin')

/** What the same commit settles stays, too: everything that is told of it follows behind the commit. */
export function keepsSettled(ask: Ask, rule: SettledRule<any>): boolean {
  const { doc, next, id, earlier, find } = ask
  if (!doc || doc.deletedAt) return true
  const stays = !!next && !next.deletedAt
  const touched = changed(ask)
  if (stays && !touched.length) return true
  return [earlier, find].every((records) => {
    const settled = rule({ ...doc, id }, records)
    const free = !settled || (stays && touched.every((name) => mayBecome(settled, name, doc[name], next[name])))
    return insist(free, [`Phải giữ nguyên: ${settled?.by}.`, settled?.way].filter(Boolean).join(' '))
  })
}
