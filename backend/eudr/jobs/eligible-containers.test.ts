/*
 * Checks that the backend's own judgement of a container's lots replaces the mark a page sends,
 * and that contracts follow their containers. The first test writes false marks as a page and
 * reads back the corrected ones. The second changes the screening result and then the lot's
 * tracing, waits for the jobs to settle, and compares a shipped container with a sealed one.
 */
import { expect, test } from 'vitest'
import { withBackend } from '#backend/testing'
import { shapesOf } from '#eudr/plots/core/screening'
import type { Container } from '#records/containers'
import { db, deleteDoc, doc, setDoc, updateDoc } from '#utils/db'

test('the back end judges the lots of a container, and with them its contract, whatever a page says', async () => {
  const { documents } = await withBackend({
    'eudrFinishedLots/l': { code: '7', totalBales: 10, declaredSource: { plotCodes: ['nowhere'] } },
    'eudrOrders/o': { orderCode: 'HD', channel: 'standard' },
  })
  const told = (path: string) => documents.get(path)!.compliance
  // The page claims all is well, but the lot's plot is on no map, so its one line with 10 bales is
  // barred and badCount becomes 1.
  await setDoc(doc(db, 'eudrContainers/c'), {
    containerCode: 'C',
    orderId: 'o',
    publicTraceGeo: false,
    lotIds: ['l'],
    lotEntries: [{ lotId: 'l', bales: 10, weight: 0 }],
    compliance: { ok: true, badCount: 0 },
  })
  expect([told('eudrContainers/c'), told('eudrOrders/o')]).toEqual([
    { ok: false, badCount: 1 },
    { ok: false, badCount: 1 },
  ])
  await updateDoc(doc(db, 'eudrOrders/o'), { compliance: { ok: true, badCount: 0 } })
  expect(told('eudrOrders/o')).toEqual({ ok: false, badCount: 1 })
  // With the container listed by name, the deletion has to do two things: empty the list and leave
  // the contract with nothing to judge.
  await updateDoc(doc(db, 'eudrOrders/o'), { containerIds: ['c'] })
  await deleteDoc(doc(db, 'eudrContainers/c'))
  expect(documents.get('eudrOrders/o')).toMatchObject({ compliance: { empty: true }, containerIds: [] })
})

test('a plot fails the screening, or a tank loses its trucks: containers that wait are marked, those that have left stay as they were', async () => {
  const coordinates = [[[106, 11], [106.01, 11], [106.01, 11.01], [106, 11]]] // prettier-ignore
  const geometry = { type: 'Polygon' as const, coordinates }
  const map = { features: [{ type: 'Feature', properties: { Malo: 'VA-1', Namtrong: 2010, DOI: 'VA' }, geometry }] }
  // The screening result is stored with the shape worked out from this same geometry, so result
  // and map agree on the boundary.
  const [[, shape]] = [...shapesOf([{ id: 'VA-1', geometry }])] as [[string, string]]
  const container = { orderId: 'o', lotIds: ['l'], lotEntries: [{ lotId: 'l', bales: 5, weight: 0 }] }
  const fine = { ok: true, badCount: 0 }
  const { documents, settled } = await withBackend({
    'app_settings/gardenGeoJson': { data: JSON.stringify(map) },
    'app_settings/eudrWhisp': { results: { 'VA-1': { risk: 'low', shape } } },
    'eudrFinishedLots/l': { code: '7', totalBales: 10, declaredSource: { plotCodes: ['VA-1'] } },
    'eudrContainers/gone': { ...container, status: 'shipped', compliance: fine },
    'eudrContainers/here': { ...container, status: 'sealed', compliance: fine },
    'eudrOrders/o': { orderCode: 'HD' },
  })
  const marks = () => ['gone', 'here'].map((id) => documents.get<Container>(`eudrContainers/${id}`)!.compliance!.ok)
  // High comes first, so the sealed container loses its mark and then has to win it back, while
  // the shipped one stays true in both rounds.
  for (const risk of ['high', 'low'] as const) {
    documents.set('app_settings/eudrWhisp', { results: { 'VA-1': { risk, shape } } })
    await settled()
    expect(marks()).toEqual([true, risk === 'low'])
    // A late seal code is accepted, but the false mark sent with it is replaced by the earlier
    // one, since the container had left and its lots are the same.
    await updateDoc(doc(db, 'eudrContainers/gone'), { sealCode: risk, compliance: { ok: false, badCount: 1 } })
    expect(marks()).toEqual([true, risk === 'low'])
  }
  // One truck outside gives the sealed container a false mark, none gives it back. The plot is low
  // risk by now, so the tracing alone decides.
  for (const outside of [1, 0]) {
    documents.update('eudrFinishedLots/l', { tracing: { outside, inside: 1 } })
    await settled()
    expect(marks()).toEqual([true, !outside])
  }
})
