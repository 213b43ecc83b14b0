// The documents' SDK takes in an answer of the server in one task: a phone halts for half a second over a few hundred documents.
// Here it notes five at a time within the same transaction, and the page answers the person's hand between them.
import type { Plugin } from 'vite'

const PATH = 'class BasePath {'
const BUFFER = '__PRIVATE_IndexedDbRemoteDocumentChangeBuffer'
const TARGETS = '__PRIVATE_IndexedDbTargetCache'
const SIZE = '__PRIVATE_dbDocumentSize'
/** What is replaced, as the SDK calls and writes it. */
const known = [
  `function ${SIZE}(`,
  PATH,
  'BasePath.compareSegments(',
  `class ${BUFFER} `,
  /applyChanges\(\w\) \{[^}]*?return this\.changes\.forEach\(/,
  `class ${TARGETS} `,
  /addMatchingKeys\(\w, (\w), \w\) \{[^}]*?return \1\.forEach\(/,
]

const quick = `
{
  // The collection's name is that of most documents with which one is compared.
  const compare = BasePath.compareSegments
  BasePath.compareSegments = (one, other) => (one === other ? 0 : compare(one, other))

  /** The next ones begin before the last success of these is over: else the transaction would end. */
  const inFives = (each, note) => {
    const all = []
    each.forEach((...one) => all.push(one))
    const next = (at) => {
      const some = all.slice(at, at + 5)
      const noted = note({ forEach: (act) => some.forEach((one) => act(...one)) })
      return at + 5 < all.length ? noted.next(() => next(at + 5)) : noted
    }
    return next(0)
  }
  const buffer = ${BUFFER}.prototype
  const store = buffer.applyChanges
  buffer.applyChanges = function (transaction) {
    return inFives(this.changes, (some) => {
      this.changes = some
      return store.call(this, transaction)
    })
  }
  // The size only tells when the device's copy is full. To write a map of the garden out for that takes a phone 100 ms: of
  // what is long some parts stand for all.
  const weigh = (value) => {
    if (typeof value !== 'object' || !value) return 2 + (value?.length ?? 4)
    const parts = Object.entries(value)
    const step = Math.ceil(parts.length / 50)
    let size = 2
    for (let at = 0; at < parts.length; at += step) size += step * (4 + parts[at][0].length + weigh(parts[at][1]))
    return size
  }
  ${SIZE} = (stored) => (stored ? weigh(stored.document ?? stored.unknownDocument ?? stored.noDocument) : 0)

  const targets = ${TARGETS}.prototype
  const add = targets.addMatchingKeys
  targets.addMatchingKeys = function (transaction, keys, target) {
    return inFives(keys, (some) => add.call(this, transaction, some, target))
  }
}`

export const quickAnswers = (): Plugin => ({
  name: 'quick-answers',
  apply: 'build',
  transform: {
    filter: { id: /@firebase[\\/]firestore[\\/]dist[\\/]common-\w+\.esm\.js$/ },
    handler(code) {
      const gone = known.find((what) => (typeof what === 'string' ? !code.includes(what) : !what.test(code)))
      if (gone) this.error(`The documents' SDK no longer has ${gone}: see tools/quick-answers.ts`)
      return { code: code + quick, map: null }
    },
  },
})
