import assert from 'node:assert/strict'
import { test } from 'node:test'
import { allFeatures } from '../../../shared/settings/features.ts'
import { createLibraryLists } from './libraryLists.ts'

function openLists() {
  const asked: string[] = []
  const features = allFeatures(true)
  const answer = (name: string) => async (cursor: string) => {
    asked.push(`${name}${cursor && ` since ${cursor}`}`)
    return { cursor: '7', full: true, items: [], counts: { blocks: {}, prompts: {} } }
  }
  const itemsOf = (name: string) => ({ news: answer(name), archivedNews: answer(`old ${name}`) })
  const lists = createLibraryLists({
    onChange: () => {},
    features: () => features,
    client: {
      blocks: itemsOf('blocks'),
      prompts: itemsOf('prompts'),
      folders: itemsOf('folders'),
      variables: itemsOf('variables'),
      versionCounts: itemsOf('counts'),
    } as never,
  })
  return { lists, features, asked: () => asked.splice(0) }
}

test('version counts are only read while the feature is on', async () => {
  const { lists, features, asked } = openLists()
  await lists.reloadBlocks()
  assert.deepEqual(asked(), ['blocks', 'old blocks', 'counts'])

  features.versionHistory = false
  await lists.reloadPrompts()
  await lists.reloadVersionCounts()
  assert.deepEqual(asked(), ['prompts'])
})

test('after a reset, whole lists are read again', async () => {
  const { lists, asked } = openLists()
  await lists.reloadArchived()
  await lists.reloadArchived()
  lists.reset()
  await lists.reloadArchived()
  assert.deepEqual(asked(), [
    'old blocks',
    'old prompts',
    'old blocks since 7',
    'old prompts since 7',
    'old blocks',
    'old prompts',
  ])
})
