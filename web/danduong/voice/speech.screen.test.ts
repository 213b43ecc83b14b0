/*
 * Checks that speak() falls back to the device's voice when the request for clips stays pending,
 * with fetch and the speech API stubbed.
 */
import { expect, test, vi } from 'vitest'
import { speak } from './speech'

test('a network that never answers for the list of clips does not silence the drive', async () => {
  const said: string[] = []
  vi.stubGlobal('fetch', () => new Promise(() => {}))
  vi.stubGlobal('SpeechSynthesisUtterance', function (this: { text: string }, text: string) {
    this.text = text
  })
  // An empty list of voices still lets the sentence through, without a chosen voice.
  vi.stubGlobal('speechSynthesis', {
    cancel() {},
    getVoices: () => [],
    speak: ({ text }: { text: string }) => said.push(text),
  })
  speak('Còn 100 mét, rẽ trái')
  await vi.waitFor(() => expect(said).toEqual(['Còn 100 mét, rẽ trái']))
})
