/*
 * Checks the wording and state helpers of the local model's card with plain values, without
 * rendering anything. Several tests run a table of inputs against expected texts, so a changed
 * rounding or unit limit shows up as a changed string. The offer declared midway is shared by
 * later tests, which spread it into variants instead of altering it.
 */
import assert from 'node:assert/strict'
import { test } from 'node:test'
import type { LocalModelOffer, LocalModelStatus } from '../../../../../shared/ai/localModel.ts'
import { localModelState, sharedRefusal, stateNames } from './state.ts'
import {
  aboutGbText,
  downloadConfirmation,
  lastRewriteText,
  licenceName,
  progressText,
  requirementsText,
  speedText,
  timeLeftText,
} from './texts.ts'

test('sizes are told in decimal gigabytes, and not where there is next to nothing', () => {
  // 49,999,999 bytes round to 0.0 GB and so give null; 50,000,000 is the first size to reach 0.1.
  const cases = [undefined, 0, -5, 49_999_999, 50_000_000, 1_250_000_000, 1_280_835_840]
  const told = [null, null, null, null, '0.1 GB', '1.3 GB', '1.3 GB']
  assert.deepEqual(cases.map(aboutGbText), told)
})

test('progress changes its unit with what is there, and never ends at nothing', () => {
  // A total of exactly 1,000,000,000 is already told in GB, while 400,000 rounds to 0 MB and is
  // raised to 1.
  for (const [bytes, total, text] of [
    [123_400_000, 800_000_000, '123 of 800 MB'],
    [500_000_000, 1_280_835_840, '500 MB of 1.3 GB'],
    [1_100_000_000, 1_280_835_840, '1.1 of 1.3 GB'],
    [400_000_000, 1_000_000_000, '400 MB of 1.0 GB'],
    [0, 400_000, '0 of 1 MB'],
  ] as const) {
    assert.equal(progressText(bytes, total), text)
  }
})

test('speed and time left are rounded as a person would say them', () => {
  // 999,600 is still under the limit for MB/s, so it rounds to 1000 KB/s rather than changing its
  // unit.
  assert.deepEqual([0, 400, 999_600, 1_000_000].map(speedText), [
    null,
    '1 KB/s',
    '1000 KB/s',
    '1.0 MB/s',
  ])
  for (const [seconds, text] of [
    [59, 'Less than a minute left'],
    [60, 'About 1 minute left'],
    [61, 'About 2 minutes left'],
    [3599, 'About 1 hour left'],
    [3661, 'About 1 hour 2 minutes left'],
    [7260, 'About 2 hours 1 minute left'],
    [-5, 'Less than a minute left'],
  ] as const) {
    // The row with -5 makes a negative total, which gives null; the second call then stands in,
    // with more bytes done than the total, and has to read as no time left.
    assert.equal(timeLeftText(0, seconds * 1000, 1000) ?? timeLeftText(10, 5, 1000), text)
  }
  assert.equal(timeLeftText(0, 1000, 0), null)
})

const offer: LocalModelOffer = {
  name: 'm',
  tier: 'large',
  displayName: 'Big',
  bytes: 5_400_000_000,
  requirements: { minRamGb: 16, minVramGb: 8 },
  verdict: 'below',
  message: 'It has 4 GB.',
}

test('a model’s needs and the question before its download', () => {
  assert.equal(
    requirementsText(offer),
    'Needs a graphics card with 8 GB of its own memory, 16 GB of memory and 11 GB of free disk space.',
  )
  assert.equal(
    requirementsText({ bytes: 1, requirements: { minRamGb: 5.5 } }),
    'Needs 5.5 GB of memory and 1 GB of free disk space.',
  )
  // With the verdict 'below' the paragraphs are the need, the offer's own message and the advice
  // against it; 'ready' leaves just the need.
  const below = downloadConfirmation(offer)
  assert.deepEqual([below.paragraphs.length, below.confirmLabel], [3, 'Download anyway'])
  const ready = downloadConfirmation({ ...offer, verdict: 'ready' })
  assert.deepEqual([ready.paragraphs.length, ready.confirmLabel], [1, 'Download'])
  assert.deepEqual(['Apache 2.0', 'MIT License'].map(licenceName), [
    'Apache 2.0 license',
    'MIT License',
  ])
  assert.equal(
    lastRewriteText({ timeToFirstTokenMs: 1250, totalMs: 5678 }),
    'Last rewrite: first words after 1.3 s, finished in 5.7 s',
  )
})

test('the state of the card, and a server that can’t start isn’t called ready', () => {
  const local = (installed: boolean, state: string, bytes = 0, more = {}) =>
    ({ installed, running: true, download: { state, bytes }, ...more }) as LocalModelStatus
  // The first two cases have a model installed and still expect the download's state, since that
  // is looked at before `installed`.
  const cases = [
    { local: local(true, 'verifying'), state: 'downloading', badge: 'Checking' },
    { local: local(true, 'failed'), state: 'failed', badge: 'Download stopped' },
    { local: local(true, 'idle', 5), state: 'installed', badge: 'Ready · Running' },
    { local: local(true, 'ready', 5, { lastError: 'x' }), state: 'installed', badge: 'Installed' },
    { local: local(false, 'idle', 5), state: 'paused', badge: 'Paused' },
    { local: local(false, 'idle'), state: 'notDownloaded', badge: 'Not downloaded' },
  ]
  for (const { local, state, badge } of cases) {
    assert.deepEqual([localModelState(local), stateNames(local).badge], [state, badge])
  }
})

test('one reason for all models is told once', () => {
  const refused: LocalModelOffer = { ...offer, verdict: 'unavailable' }
  assert.equal(sharedRefusal([refused, refused]), 'It has 4 GB.')
  assert.equal(sharedRefusal([refused, { ...refused, message: 'Other' }]), null)
  // Both messages are the same here; it is the verdict 'below' that stops the reason from being
  // shared.
  assert.equal(sharedRefusal([refused, offer]), null)
})
