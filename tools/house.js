// The rules of the house: imports go down the floors only, other fields of work are entered by their face, the document
// SDK has one door; pages do not date by the device's clock, and say of no write that it waits when it does not; exported
// names explain themselves.
import { readdirSync } from 'node:fs'

const lower = ['records', 'utils', 'components']
/**
 * Every folder of `web` that is not named here counts as a field of work, so a new folder that is
 * none must be added.
 */
const notFields = [...lower, 'src', 'workers', 'dev', 'public']
const folders = readdirSync(new URL('../web/', import.meta.url), { withFileTypes: true })
const fields = folders.filter((entry) => entry.isDirectory() && !notFields.includes(entry.name)).map(({ name }) => name)
/**
 * Records are 0, utils 1, components 2, fields 3, and whatever else there is 4.
 */
const floor = (top) => (lower.includes(top) ? lower.indexOf(top) : fields.includes(top) ? 3 : 4)
const doors =
  /\/web\/utils\/(db|documents\/(once|unanswered|client)|server\/backend)\.ts$|\.test\.ts$|\/(tools|e2e|bench|backend)\//

/**
 * Gives the message of the first rule that is broken, or undefined. The order counts: the first
 * two rules hold for files outside `web` as well, the later ones need the file's folder.
 */
function complaint(filename, source) {
  if (/^(firebase|@firebase)\/firestore/.test(source) && !doors.test(filename))
    return "Documents are reached through '#utils/db'."
  if (source.startsWith('..')) return "Across folders an import starts at the root: '#folder/file'."
  const here = filename.match(/\/web\/([^/]+)\/(.+)$/)
  if (!here || !source.startsWith('#') || filename.endsWith('.test.ts')) return
  if (source.startsWith('#backend/')) return 'Pages do not import the back end.'
  const [top, ...rest] = source.slice(1).split('/')
  if (top === here[1]) {
    // Within `src` the first folder is the page: a file of one page may import from its own, but
    // not from another's.
    if (top === 'src' && rest[0] !== here[2].split('/')[0]) return 'Pages do not import each other.'
    return
  }
  // A file in utils (1) may not import a field (3), while the other way round passes. Two fields
  // are on the same floor and go on to the next rule.
  if (floor(top) > floor(here[1])) return `'${here[1]}' lies below '${top}': call it by its name ('#utils/modules').`
  // With a field `x`, '#x/a' and '#x/subject/a' pass, and so does '#x/subject/core/a';
  // '#x/subject/parts/a' does not.
  if (fields.includes(top) && rest.length > 2 && rest.at(-2) !== 'core')
    return `Import '${top}' by its face: a file in its folder, in a subject's folder, or in a core/.`
}

const imports = {
  create(context) {
    const look = (node) => {
      // An export without `from` has no source, and a computed `import()` has no fixed text: both
      // are passed over.
      const source = node.source?.value
      const message = typeof source === 'string' && complaint(context.filename, source)
      if (message) context.report({ node, message })
    }
    return {
      ImportDeclaration: look,
      ImportExpression: look,
      ExportNamedDeclaration: look,
      ExportAllDeclaration: look,
    }
  },
}

const clock = {
  create: (context) => ({
    NewExpression(node) {
      // Only the call without arguments reads the clock; `new Date(ms)` is left alone.
      if (node.callee.name === 'Date' && !node.arguments.length)
        context.report({ node, message: "The device's clock may be a year wrong: `thisMoment()` of '#utils/dates'." })
    },
  }),
}

const writes = ['setDoc', 'updateDoc', 'deleteDoc', 'addDoc']
const held = {
  create: (context) => ({
    CallExpression({ callee, arguments: [write] }) {
      if (callee.name !== 'whenSaved' || write?.type !== 'CallExpression') return
      // Catches `whenSaved(setDoc(…))` by the plain name and `whenSaved(batch.commit())` by the
      // property. A promise kept in a variable first is not a call here and is not noticed.
      if (writes.includes(write.callee.name) || write.callee.property?.name === 'commit')
        context.report({ node: write, message: 'This is stored now or fails: await it. What may wait is `.later`.' })
    },
  }),
}

/** The names that a pattern makes: of `{ _open }`, too. */
const namesIn = (pattern) =>
  pattern?.type === 'ObjectPattern'
    ? pattern.properties.flatMap((one) => namesIn(one.value ?? one.argument))
    : [pattern]

const names = {
  create: (context) => ({
    ExportNamedDeclaration({ declaration, specifiers }) {
      // A `const` may make several names, a function or class makes one. For `export { a as _b }`
      // the outer name counts. Without a declaration the list holds undefined, hence `node?.`
      // below.
      const made = declaration?.declarations?.flatMap(({ id }) => namesIn(id)) ?? [declaration?.id]
      for (const node of [...made, ...specifiers.map(({ exported }) => exported)])
        if (node?.name?.startsWith('_'))
          context.report({
            node,
            message:
              'Give it a name that explains itself; a page-wide one stays: `publish({ _old: name })`, or `laterAs`.',
          })
    },
  }),
}

export default { meta: { name: 'house' }, rules: { imports, clock, held, names } }
