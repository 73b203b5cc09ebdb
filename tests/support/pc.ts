import assert from 'node:assert/strict'
import { setTimeout as wait } from 'node:timers/promises'
import type { ApiAnswers, ApiRoute } from '../../src/shared/apiAnswers.ts'
import { type BackEnd, startBackEnd } from './backEnd.ts'

/** A person's computer, used as its window uses it. */
export class Pc {
  readonly #backEnd: BackEnd
  #stopped: Promise<void> | null = null

  private constructor(backEnd: BackEnd) {
    this.#backEnd = backEnd
  }

  static async start(displayName: string): Promise<Pc> {
    const pc = new Pc(await startBackEnd())
    await pc.ask('PATCH /profile', {}, { displayName })
    return pc
  }

  /** One that a page shows, too. */
  static of(backEnd: BackEnd): Pc {
    return new Pc(backEnd)
  }

  /** Ids that the path doesn't name stand in the query. Whatever is refused fails the test. */
  async ask<Route extends ApiRoute>(
    route: Route,
    ids: Record<string, string> = {},
    body?: object,
  ): Promise<ApiAnswers[Route]> {
    const { status, body: answer } = await this.#request(route, ids, body)
    assert.ok(status < 300, `${route}: ${status} ${JSON.stringify(answer)}`)
    return answer as ApiAnswers[Route]
  }

  /** Gives the sentence of a refusal. */
  async refusal(route: ApiRoute, ids: Record<string, string> = {}, body?: object) {
    const { status, body: answer } = await this.#request(route, ids, body)
    assert.ok(status >= 400, `${route} is allowed`)
    return (answer as { error: { message: string } }).error.message
  }

  async deviceId(): Promise<string> {
    return (await this.ask('GET /profile')).deviceId
  }

  /** What the bell says of a library, after a look into its folder. */
  async notices(libraryId: string) {
    await this.ask('POST /libraries/:id/sync', { id: libraryId })
    const { items } = await this.ask('GET /notifications')
    return items.filter((item) => item.libraryId === libraryId)
  }

  /** Waits for what another computer has done. */
  async until<Answer>(read: () => Promise<Answer | null | undefined | false>): Promise<Answer> {
    for (;;) {
      const answer = await read()
      if (answer) return answer
      await wait(50)
    }
  }

  stop(): Promise<void> {
    this.#stopped ??= this.#backEnd.stop()
    return this.#stopped
  }

  #request(route: ApiRoute, ids: Record<string, string>, body?: object) {
    const [method, pattern] = route.split(' ')
    const query = new URLSearchParams(ids)
    const path = pattern.replace(/:(\w+)/g, (_, name) => {
      query.delete(name)
      return encodeURIComponent(ids[name])
    })
    return this.#backEnd.request('renderer', method, `${path}?${query}`, body)
  }
}
