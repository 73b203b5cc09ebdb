import { readingKey } from '../../../shared/text/readingKey.ts'
import { SETTINGS, type Setting, settingPlace } from './settingsIndex.ts'

/** The texts of a setting, made alike for comparing. */
interface SearchedSetting {
  setting: Setting
  label: string
  synonyms: readonly string[]
  place: string
  description: string
}

const searched: readonly SearchedSetting[] = SETTINGS.map((setting) => ({
  setting,
  label: normalize(setting.label),
  synonyms: setting.synonyms.map(normalize),
  place: normalize(settingPlace(setting)),
  description: normalize(setting.description),
}))

/** The settings that hold all words of a text, the best match first. */
export function searchSettings(query: string): Setting[] {
  const phrase = normalize(query)
  if (phrase === '') return []
  const words = phrase.split(' ')
  return searched
    .filter((texts) => words.every((word) => allTexts(texts).includes(word)))
    .map((texts) => ({ setting: texts.setting, score: scoreOf(texts, phrase) }))
    .sort((a, b) => b.score - a.score) // equal ones keep their order
    .map(({ setting }) => setting)
}

function scoreOf({ label, synonyms, place, description }: SearchedSetting, phrase: string): number {
  if (label.startsWith(phrase)) return 6
  if (label.includes(` ${phrase}`)) return 5.5 // "lock" means the App Lock before any block
  if (label.includes(phrase)) return 5
  if (synonyms.includes(phrase)) return 4
  if (synonyms.some((synonym) => synonym.includes(phrase))) return 3
  if (place.includes(phrase)) return 2
  if (description.includes(phrase)) return 1
  return 0 // the words are spread over several texts
}

function allTexts({ label, synonyms, place, description }: SearchedSetting): string {
  return [label, ...synonyms, place, description].join(' | ')
}

/** Letters and digits alone, so that "Don’t" is found by "dont". */
function normalize(text: string): string {
  return readingKey(text)
    .replace(/'/g, '')
    .replace(/[^a-z0-9]+/g, ' ')
    .trim()
}
