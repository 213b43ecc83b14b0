/*
 * Runs a table of writes to lots, tanks, containers and lot numbers as different users, and
 * compares those that go through with the list given for each user. Every write meets a freshly
 * filled backend, where the records called own belong to A1 and those called far to A3. A write
 * left off a user's list must be refused, so a rule that grows too lax fails here as well as one
 * too strict.
 */
import { afterEach, expect, test, vi } from 'vitest'
import { withBackend } from '#backend/testing'
import { FACTORY_RIGHTS, FACTORY_RIGHTS_ID, type FactoryRights } from '#records/factory-rights'
import { flagsOf, presetTabs } from '#sanxuat/core/rights'
import { db, deleteDoc, doc, setDoc, updateDoc } from '#utils/db'

afterEach(() => vi.restoreAllMocks())

const change = (path: string, fields: object) => () => updateDoc(doc(db, path), fields)
/**
 * Container d holds one bale of the lot far, so shipped(1) agrees with it. Nine bales, or a
 * container called another, contradict it, and no user below may store that.
 */
const shipped = (bales: number, containerId = 'd') => ({
  shippedBales: bales,
  eudrShippedBales: bales,
  shipments: [{ src: 'eudr', bales, containerId }],
})
/**
 * Functions, so that nothing is written before the backend of that turn stands.
 */
const writes = {
  'makes a lot': () =>
    setDoc(doc(db, 'eudrFinishedLots/new'), { factory: 'A1', batchNM: '7', code: '7', totalBales: 1 }),
  'makes one without a number, beside another of that label': () =>
    setDoc(doc(db, 'eudrFinishedLots/new'), { factory: 'A1', code: '7', totalBales: 1 }),
  'corrects a lot': change('eudrFinishedLots/own', { totalWeight: 5 }),
  'corrects a lot elsewhere': change('eudrFinishedLots/far', { totalWeight: 5 }),
  'bins a lot': change('eudrFinishedLots/own', { deletedAt: 'now' }),
  'packs a lot': change('eudrFinishedLots/far', { packVersion: 2, ...shipped(1) }),
  'says that it left otherwise': change('eudrFinishedLots/far', shipped(1, 'another')),
  'says that all of a lot has left': change('eudrFinishedLots/far', shipped(9)),
  'numbers lots elsewhere': () => setDoc(doc(db, 'sanxuat_lot_counters/A3__2027'), { factory: 'A3', next: 9999 }),
  'fills a tank': change('eudrBlending/own', { grade: 'SVR5' }),
  'moves a tank on': change('eudrBlending/own', { status: 'processing' }),
  'deletes a tank elsewhere': () => deleteDoc(doc(db, 'eudrBlending/far')),
  'deletes a container': () => deleteDoc(doc(db, 'eudrContainers/c')),
}
type Write = keyof typeof writes

/**
 * Sees the tab but may create and edit at one stage alone. With 'say' that moves a tank's status,
 * while its grade asks for the stage 'xulymu'.
 */
const only = (stage: string): FactoryRights => ({ tabs: { mes: flagsOf('V') }, stages: { [stage]: flagsOf('VCE') } })
const everybody: Write[] = ['packs a lot', 'deletes a container']
const leader: Write[] = ['makes a lot', 'corrects a lot', 'fills a tank', 'moves a tank on']

test.each<[who: string, rights: FactoryRights | undefined, given: string[], may: Write[]]>([
  ['a clerk of the office', undefined, [], everybody],
  ['a shift leader', { tabs: presetTabs('truongca') }, [], [...leader, ...everybody]],
  ['who dries', only('say'), [], ['moves a tank on', ...everybody]],
  [
    'who keeps the lots of all factories',
    undefined,
    ['lots:*'],
    [
      'makes a lot',
      'corrects a lot',
      'corrects a lot elsewhere',
      'bins a lot',
      'numbers lots elsewhere',
      'moves a tank on',
      ...everybody,
    ],
  ],
])(
  'while everybody may do all in traceability, lots and tanks stay the factory’s: %s',
  async (_, rights, given, may) => {
    for (const way of ['info', 'error'] as const) vi.spyOn(console, way).mockReturnValue()
    // Without rights there is no entry for lan at all, not an empty one; with them, A1 is the only
    // factory.
    const users = rights ? { lan: { ...rights, factories: ['A1'] } } : {}
    const done: Write[] = []
    for (const [name, write] of Object.entries(writes)) {
      // Filled anew for each write: a lot changed or a container deleted by one would alter what
      // the next is judged by.
      await withBackend(
        {
          [`${FACTORY_RIGHTS}/${FACTORY_RIGHTS_ID}`]: { users },
          'eudrFinishedLots/own': { factory: 'A1', totalBales: 9, packVersion: 1 },
          'eudrFinishedLots/far': { factory: 'A3', totalBales: 9, packVersion: 1 },
          'eudrBlending/own': { factory: 'A1', status: 'full' },
          'eudrBlending/far': { factory: 'A3', status: 'full' },
          'eudrContainers/c': { containerCode: 'C' },
          'eudrContainers/d': { lotIds: ['far'], lotEntries: [{ lotId: 'far', bales: 1 }] },
        },
        {
          as: { uid: 'lan', role: 'user', appRolesCache: { eudr: { customPermissions: { granted: given } } } } as never,
        },
      )
      // A refusal rejects the promise and is swallowed, which leaves the name out of done. Any
      // other error would count as a refusal, too.
      await write().then(
        () => done.push(name as Write),
        () => {},
      )
    }
    expect(done.sort()).toEqual(may.sort())
  },
)
