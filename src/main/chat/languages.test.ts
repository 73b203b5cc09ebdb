import assert from 'node:assert/strict'
import { type TestContext, test } from 'node:test'
import { type ModelServerRequest, startModelServer } from '../../../tests/support/modelServer.ts'
import type { ChatReply, ChatSummary } from '../../shared/chat/chats.ts'
import { localModel, setLocalModel } from '../ai/localModel.ts'
import { openTestApi } from '../api/testApi.ts'

const SMALLEST_CONTEXT = 512

/** A sentence of each language, and what a character costs a model that knows it badly. */
const LANGUAGES = {
  English: ['Please make this text shorter and a little kinder. ', 0.25],
  Russian: ['Сделай этот текст короче и немного добрее, пожалуйста. ', 0.6],
  Arabic: ['اجعل هذا النص أقصر وألطف قليلا من فضلك. ', 0.75],
  Chinese: ['请把这段文字改得更短一些，语气更亲切一点。', 1.3],
  Japanese: ['この文章をもう少し短く、やさしい言い方にしてください。', 1.4],
} as const

/** Reads no more than its context, and refuses as such servers do. */
async function openLocalChat(t: TestContext, contextSize: number, cost: number) {
  const refusals: number[] = []
  const countTokens = ({ body }: ModelServerRequest) => {
    const text = body.messages.map(({ content }: { content: string }) => content).join('')
    const latin = text.replace(/[^\x20-\x7f]/g, '').length
    return Math.ceil(latin / 4 + (text.length - latin) * cost)
  }
  const server = await startModelServer({
    otherwise(request) {
      const tokens = countTokens(request)
      if (tokens < contextSize) return 'OK'
      refusals.push(tokens)
      const message = `request (${tokens} tokens) exceeds the available context size (${contextSize} tokens), try increasing it`
      return { status: 400, message }
    },
  })
  t.after(() => server.close())
  const api = await openTestApi(t)
  const lease = { baseUrl: server.address, token: '', model: 'small' }
  setLocalModel({
    ...localModel(),
    installed: () => ({ name: 'small', contextSize, toolLevel: 'small' }),
    check() {},
    acquire: async () => ({ ...lease, release() {}, stoppedUnexpectedly: () => false }),
  })
  t.after(() => setLocalModel(null))
  const created = await api.call<ChatSummary>('renderer', 'POST /chats', { provider: 'local' })
  const path = `POST /chats/${created.body.id}/messages`
  const say = (content: string) => api.call<ChatReply>('renderer', path, { content })
  return { say, refusals }
}

for (const [language, [sentence, cost]] of Object.entries(LANGUAGES)) {
  test(`a chat of 50 long messages goes on with the smallest context: ${language}`, async (t) => {
    const { say, refusals } = await openLocalChat(t, SMALLEST_CONTEXT, cost)
    const long = sentence.repeat(Math.floor(200 / cost / sentence.length))
    for (let count = 1; count <= 50; count++) {
      const { status, body } = await say(`${count}. ${long}`)
      assert.equal(status, 200, `message ${count}: ${JSON.stringify(body)}`)
    }
    // What the server told is remembered.
    assert.ok(refusals.length <= 2, `refused ${refusals.length} times`)
  })
}

test('a message that is too long for the model is refused in plain words, and the chat goes on', async (t) => {
  const { say } = await openLocalChat(t, SMALLEST_CONTEXT, 1.4)
  const [sentence] = LANGUAGES.Japanese
  for (const times of [14, 120]) {
    const { status, body } = await say(sentence.repeat(times))
    assert.equal(status, 400)
    assert.match(JSON.stringify(body), /This message is too long for the local model\. Shorten it/)
  }
  assert.equal((await say('はい')).status, 200)
})
