import assert from 'node:assert/strict'
import { test } from 'node:test'
import { AI_PROVIDERS } from '../../../../shared/ai/providers.ts'
import { FEATURE_IDS, type FeatureId } from '../../../../shared/settings/features.ts'
import { MAX_WEB_BOOKMARKS, type WebBookmark } from '../../../../shared/web/webTabs.ts'
import { getConfig, updateConfig } from '../../../storage/config.ts'
import { getDb } from '../../../storage/database.ts'
import { getSettings, updateSettings } from '../../../storage/settings.ts'
import { listIssues } from '../../store/issues.ts'
import { seedPreferences } from '../sending/seeds.ts'
import { byDan, inHours, openTestPc, take, write } from '../testPcs.ts'

function editInstruction(at: number, text: string) {
  const { aiInstructions } = getSettings()
  const entries = aiInstructions.entries.map((it, index) => (index === at ? { ...it, text } : it))
  updateSettings({ aiInstructions: { ...aiInstructions, entries } })
}

const bookmark = (id: string, url = `https://${id}.example/`): WebBookmark => ({
  id,
  title: id,
  url,
})
const addBookmarks = (...added: WebBookmark[]) =>
  updateSettings({ webBookmarks: [...getSettings().webBookmarks, ...added] })
const bookmarkIds = () => getSettings().webBookmarks.map(({ id }) => id)
const seed = (joining: boolean) => seedPreferences(getDb(), 'S', joining)
const kept = () => listIssues('local').map(({ message }) => message)

test('who joins brings what is their own, takes nothing away, and is told what gave way', async (t) => {
  await openTestPc(t)
  editInstruction(0, 'of the desk')
  addBookmarks(bookmark('desk'))
  seed(false)
  const desk = write('local')

  await openTestPc(t)
  editInstruction(0, 'of the laptop')
  editInstruction(1, 'only here')
  updateSettings({ webBookmarks: [bookmark('laptop')] })
  updateConfig({ blockTypes: ['Tone'] })
  seed(true)
  take('local', desk)
  const [first, second] = getSettings().aiInstructions.entries
  assert.deepEqual([first.text, second.text], ['of the desk', 'only here'])
  assert.equal(bookmarkIds().length, 6, 'the built-in ones are still in the library')
  assert.equal(getConfig().blockTypes.at(-1), 'Tone')
  assert.equal(kept().length, 1)
  assert.match(kept()[0], /AI instruction .* It was: of the laptop$/)
})

test('switches, columns and models that are chosen on two computers are so on both', async (t) => {
  const desk = await openTestPc(t)
  const { features, ai } = getSettings()
  const switched = (off: FeatureId[]) =>
    Object.assign({ ...features }, ...off.map((id) => ({ [id]: false })))
  const withModels = (openai: string[]) => ({
    ...ai,
    extraModels: { ...ai.extraModels, openai },
  })
  updateSettings({ features: switched(['tags']), hiddenColumns: ['tags'], ai: withModels(['old']) })
  seed(false)
  const founded = write('local', inHours(-9))

  const laptop = await openTestPc(t)
  updateSettings({ features: switched(['home']), hiddenColumns: ['rating'] })
  updateSettings({ ai: { ...withModels(['more']), defaultProvider: 'google' } })
  seed(true)
  take('local', founded)
  write('local', inHours(-8))
  const shown = () => {
    const { features, hiddenColumns, ai } = getSettings()
    const off = FEATURE_IDS.filter((id) => !features[id])
    return [off, [...hiddenColumns].sort(), ai.extraModels.openai.toSorted(), ai.defaultProvider]
  }
  assert.deepEqual(shown(), [['tags'], ['tags'], ['more', 'old'], 'openai'], 'the library’s stay')

  updateSettings({
    features: switched(['tags', 'chat']),
    hiddenColumns: ['tags', 'name'],
    ai: { ...withModels(['old', 'laptop']), defaultProvider: 'google' },
  })
  const fromLaptop = write('local', inHours(-2))
  desk()
  const noticeAcknowledged = { chosen: ['openai' as const], insteadOfLocal: [] }
  updateSettings({
    features: switched(['comments']),
    hiddenColumns: ['type'],
    ai: { ...withModels(['desk']), noticeAcknowledged },
  })
  const fromDesk = write('local', inHours(-1))
  take('local', fromLaptop)
  const expected = [['comments', 'chat'], ['name', 'type'], ['desk', 'laptop'], 'google']
  assert.deepEqual(shown(), expected)
  assert.deepEqual(getSettings().ai.noticeAcknowledged, noticeAcknowledged)
  laptop()
  take('local', fromDesk)
  assert.deepEqual(shown(), expected)
})

test('a model that nobody chose is that of each computer’s own version', async (t) => {
  const provider: { defaultModel: string } = AI_PROVIDERS.openai
  const { defaultModel } = provider
  t.after(() => Object.assign(provider, { defaultModel }))
  await openTestPc(t)
  seed(false)
  const founded = write('local', inHours(-1))
  provider.defaultModel = 'newer'
  await openTestPc(t)
  seed(true)
  take('local', founded)
  assert.equal(getSettings().ai.models.openai, 'newer')
})

test('what was taken away is so on both, also where it had never been told', async (t) => {
  const desk = await openTestPc(t)
  seed(false)
  const founded = write('local', inHours(-9))
  await openTestPc(t)
  updateConfig({ blockTypes: ['Tone'] })
  seed(true)
  take('local', founded)
  updateConfig({ blockTypes: [] })
  const taken = write('local', inHours(-1))
  desk()
  updateConfig({ blockTypes: ['Tone'] })
  write('local', inHours(-2))
  take('local', taken)
  assert.ok(!getConfig().blockTypes.includes('Tone'))
})

test('what is joined keeps the rules of its setting', async (t) => {
  await openTestPc(t)
  updateSettings({ customShortcuts: { goHome: 'Ctrl+Shift+9' } })
  addBookmarks(bookmark('desk', 'https://same.example'), bookmark('last'))
  const desk = write('local', inHours(-1))

  await openTestPc(t)
  updateSettings({ customShortcuts: { goChat: 'Ctrl+Shift+9', goHelp: 'F2' } })
  const many = Array.from({ length: MAX_WEB_BOOKMARKS - 6 }, (_, at) => bookmark(`${at}`))
  addBookmarks(bookmark('laptop', 'https://same.example/'), ...many)
  take('local', desk)
  assert.equal(Object.keys(getSettings().customShortcuts).length, 2)
  assert.equal(bookmarkIds().length, MAX_WEB_BOOKMARKS)
  assert.equal(bookmarkIds().filter((id) => id === 'desk' || id === 'laptop').length, 1)
})

test('an older version’s value counts as a whole', async (t) => {
  await openTestPc(t)
  seed(false)
  write('local', inHours(-4))
  addBookmarks(bookmark('a'), bookmark('b'))
  const [line] = write('local', inHours(-2))
  const older = (hours: number, ids: string[]) => ({
    ...byDan(line, inHours(hours), { value: ids.map((id) => bookmark(id)) }),
    memberId: 'ana',
  })
  take('local', [older(-3, ['c'])])
  assert.deepEqual(bookmarkIds(), ['a', 'b', 'c'])
  take('local', [older(-1, ['b', 'd'])])
  assert.deepEqual(bookmarkIds(), ['b', 'd'])
})
