import { expect, test } from 'vitest'
import { startBackend } from '#backend/server'
import type { DirectionsAnswer } from '#danduong/routing/route'

test('routes come in the form of the directions service; a wrong question is refused', async () => {
  const backend = await startBackend()
  const ask = (points: string) => fetch(`${backend.url}/directions/v5/mapbox/driving/${points}?steps=true`)
  const { routes } = (await (await ask('106.7801,11.2205;106.79,11.25')).json()) as DirectionsAnswer
  expect(routes[0]!.distance).toBeGreaterThan(3000)
  expect(routes[0]!.legs[0]!.steps.at(-1)!.maneuver.type).toBe('arrive')
  expect((await ask('106.78;x')).status).toBe(422)
  await backend.close()
})
