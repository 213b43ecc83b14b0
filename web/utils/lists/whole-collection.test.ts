import { setTimeout as wait } from 'node:timers/promises'
import { expect, onTestFinished, test, vi } from 'vitest'
import { Reference } from '#backend/documents/plain'
import { withBackend } from '#backend/testing'
import { addHook, collection, db, disableNetwork, doc, enableNetwork, getDocs, setDoc } from '#utils/db'
import { changed } from '#utils/news'
import { allSent, isRefused, readMany, readNewest, readWhole } from './whole-collection'

test('gives the same as the SDK, and the same refusal', async () => {
  const values = { text: 'Lô 1', whole: 3, part: 2.5, none: null, yes: true, at: new Date(1_700_000_000_123) }
  const inside = { list: [1, 'a', { deep: [] }], map: { 'a.b': {} }, bytes: new Uint8Array([1, 2, 255]) }
  const { documents } = await withBackend({
    'cansanluong_lo/VA1.12020': { ...values, ...inside },
    'cansanluong_lo/b': {},
  })
  documents.update('cansanluong_lo/b', { to: new Reference('cansanluong_doi/J') })
  const known = await getDocs(collection(db, 'cansanluong_lo'))
  const found = await readWhole(collection(db, 'cansanluong_lo'))
  expect(JSON.stringify(found)).toBe(JSON.stringify(known.docs.map((one) => ({ id: one.id, data: one.data() }))))
  expect(await readWhole(collection(db, 'cansanluong_to'))).toEqual([])
  const lots = collection(db, 'cansanluong_lo')
  const between = (to: string) =>
    readWhole(lots, [
      ['text', '>=', 'Lô 1'],
      ['text', '<=', to],
    ])
  expect([(await between('Lô 2')).map(({ id }) => id), await between('Lô')]).toEqual([['VA1.12020'], []])
  expect(await readNewest(lots, 'whole', 1, ['text'])).toEqual([{ id: 'VA1.12020', data: { whole: 3, text: 'Lô 1' } }])
  const [part] = await readNewest(lots, 'whole', 1, ['map.`a.b`', 'text.no'])
  expect(part!.data).toEqual({ whole: 3, map: { 'a.b': {} } })
  await withBackend({ 'cansanluong_lo/b': {} }, { as: { status: 'resigned' } })
  await expect(readWhole(collection(db, 'cansanluong_lo'))).rejects.toThrow('403')
  await expect(readMany(collection(db, 'cansanluong_lo'))).rejects.toSatisfy(isRefused)
})

test('who asks past the SDK waits until the server has what this page has written', async () => {
  const { documents } = await withBackend()
  await allSent()
  await disableNetwork(db)
  const stored = setDoc.later(doc(db, 'cansanluong_lo/c'), { text: 'Lô 3' })
  const asked = allSent().then(() => documents.get('cansanluong_lo/c'))
  await wait(100)
  await enableNetwork(db)
  expect(await asked).toMatchObject({ text: 'Lô 3' })
  await stored

  // On a slow network: the client itself holds nothing of what is stored at once or not at all.
  const slow = addHook({ around: (call, next) => (call.kind === 'save' ? wait(100).then(next) : next()) })
  const saved = setDoc(doc(db, 'cansanluong_lo/c'), { text: 'Lô 4' })
  await allSent()
  expect(documents.get('cansanluong_lo/c')).toMatchObject({ text: 'Lô 4' })
  await saved
  slow()
})

test('nobody goes on waiting for an answer when the network counts as dead', async () => {
  await withBackend()
  const silence = vi
    .spyOn(globalThis, 'fetch')
    .mockImplementation(
      (_address, more) =>
        new Promise((_, fail) => more!.signal!.addEventListener('abort', () => fail(new Error('ended')))),
    )
  onTestFinished(() => silence.mockRestore())
  const asked = readWhole(collection(db, 'cansanluong_lo'))
  const ended = expect(asked).rejects.toThrow('ended')
  await vi.waitFor(() => expect(silence).toHaveBeenCalled())
  changed('network', { there: false })
  await ended
})
