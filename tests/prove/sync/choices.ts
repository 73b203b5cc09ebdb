/** What people write and choose in their settings, entry by entry. */

import { getConfig, updateConfig } from '../../../src/main/storage/config.ts'
import { getSettings, updateSettings } from '../../../src/main/storage/settings.ts'
import type { Random } from '../../support/random.ts'

/** An entry by a name, and what it is now; null where it was taken away. */
export type Choice = [entry: string, is: string | null]

/**
 * Makes one change in the stored settings and returns it in the form in which `chosen` reads it
 * back, so the two can be compared.
 */
type Choose = (random: Random, text: string) => Choice

/**
 * Two for each shortcut and none shared, so there is always another one to change to, and the two
 * shortcuts never clash.
 */
const COMBOS = {
  goHome: ['Ctrl+Shift+1', 'Ctrl+Shift+2'],
  goChat: ['Ctrl+Shift+3', 'Ctrl+Shift+4'],
}

/**
 * Each entry is named by its kind and an id with one space between them, because `chosen` splits
 * it there. A new kind needs a case there as well, or it is taken for a shortcut.
 */
const CHOICES: Choose[] = [
  (random) => {
    const { blockTypes } = getConfig()
    const name = `type ${random.pick(['a', 'b', 'c', 'd'])}`
    // A type that is there is taken away, and one that is missing is added at the end.
    const isThere = blockTypes.includes(name)
    const others = blockTypes.filter((type) => type !== name)
    updateConfig({ blockTypes: isThere ? others : [...others, name] })
    return [name, isThere ? null : name]
  },
  (random, text) => {
    const { webBookmarks } = getSettings()
    // One that is there by default never comes back under its id.
    const isThere = (id: string) => webBookmarks.some((bookmark) => bookmark.id === id)
    const defaults = ['default-claude', 'default-gemini'].filter(isThere)
    const id = random.pick([...defaults, 'x', 'y', 'z'])
    const found = webBookmarks.find((bookmark) => bookmark.id === id)
    const others = webBookmarks.filter((bookmark) => bookmark !== found)
    // A bookmark that exists keeps its address and gets only a new title; a new one gets an
    // address made from its id.
    const next = { id, title: text, url: found?.url ?? `https://${id}.example/` }
    // Only a bookmark that was found can be taken away, in about 40 of 100 cases. Otherwise it is
    // renamed where it stands, so the order stays.
    const isTaken = found !== undefined && random.chance(0.4)
    updateSettings({
      webBookmarks: isTaken
        ? others
        : found
          ? webBookmarks.map((bookmark) => (bookmark === found ? next : bookmark))
          : [...others, next],
    })
    return [`bookmark ${id}`, isTaken ? null : text]
  },
  (random, text) => {
    const { aiInstructions } = getSettings()
    // Gives 0 to 3, so the settings need at least four entries: `chosen` reads the text at that
    // index without a check.
    const at = Math.floor(random.next() * 4)
    const entries = aiInstructions.entries.map((entry, index) =>
      index === at ? { ...entry, text } : entry,
    )
    updateSettings({ aiInstructions: { ...aiInstructions, entries } })
    return [`instruction ${at}`, text]
  },
  (random) => {
    const { customShortcuts } = getSettings()
    const id = random.pick(['goHome', 'goChat'] as const)
    // Leaves out the combo that is set now, so the choice always changes something. With
    // Ctrl+Shift+1 set for goHome, only Ctrl+Shift+2 is left.
    const combo = random.pick(COMBOS[id].filter((other) => other !== customShortcuts[id]))
    updateSettings({ customShortcuts: { ...customShortcuts, [id]: combo } })
    return [`shortcut ${id}`, combo]
  },
  (random) => {
    const { features } = getSettings()
    const id = random.pick(['tags', 'comments', 'chat'] as const)
    updateSettings({ features: { ...features, [id]: !features[id] } })
    // `features` was read before the update and still holds the old state: what was on is now off,
    // hence null.
    return [`feature ${id}`, features[id] ? null : 'on']
  },
  (random) => {
    const { ai } = getSettings()
    const { openai } = ai.extraModels
    const name = random.pick(['a', 'b', 'c'])
    const isThere = openai.includes(name)
    // The whole list as it will be, with the drawn name taken out or added.
    const others = isThere ? openai.filter((model) => model !== name) : [...openai, name]
    updateSettings({ ai: { ...ai, extraModels: { ...ai.extraModels, openai: others } } })
    return [`model ${name}`, isThere ? null : name]
  },
]

export function choose(random: Random, text: string): Choice {
  return random.pick(CHOICES)(random, text)
}

/** What an entry is here. */
export function chosen(entry: string): string | null {
  // For `bookmark x` the kind is `bookmark` and the id `x`. Block types are the exception: their
  // stored name is the whole entry, such as `type a`, so that case compares `entry` itself.
  const [kind, id] = entry.split(' ')
  const { webBookmarks, aiInstructions, customShortcuts, features, ai } = getSettings()
  switch (kind) {
    case 'type':
      return getConfig().blockTypes.includes(entry) ? entry : null
    case 'bookmark':
      return webBookmarks.find((bookmark) => bookmark.id === id)?.title ?? null
    case 'feature':
      // The cast only satisfies the type; the id may be any of the features that are drawn above.
      return features[id as 'tags'] ? 'on' : null
    case 'model':
      return ai.extraModels.openai.includes(id) ? id : null
    case 'instruction':
      return aiInstructions.entries[Number(id)].text
    default:
      return customShortcuts[id] ?? null
  }
}
