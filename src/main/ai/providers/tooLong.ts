/** Refusals of requests that a model can't read whole. Each maker has other words for them. */
import { isPlainObject } from '../../../shared/isPlainObject.ts'
import { parseJson } from '../../../shared/json/parseJson.ts'

/** In the server's own tokens; null where it names none. */
export type TooLong = {
  /** What the model can read and write in one request. */
  room: number | null
  asked: number | null
}

const TOO_LONG =
  /exceed_context_size|context_length_exceeded|context (?:length|size|window|limit)|prompt is too long|prompt length|input token count/i
/** These speak of what may be asked in a minute, or of who asks. */
const OTHER_REFUSALS = [401, 403, 404, 429]

const ROOM =
  /(?:> |context (?:length|size|window)\D{0,24}|prompt length\D{0,8}|allowed \()(\d{3,})/i
const ASKED =
  /(?:request \(|requested |resulted in |request has |contains |too long: |token count \()(\d{3,})/i

export function tooLongFrom(refusal: {
  message: string
  statusCode?: number
  responseBody?: string
}): TooLong | null {
  const { message, statusCode = 400, responseBody = '' } = refusal
  const text = `${message}\n${responseBody}`.replace(/(?<=\d),(?=\d{3})/g, '')
  if (OTHER_REFUSALS.includes(statusCode) || !TOO_LONG.test(text)) return null
  const answer = parseJson(responseBody)
  const told = isPlainObject(answer) && isPlainObject(answer.error) ? answer.error : {}
  return {
    room: numberIn(told.n_ctx) ?? numberIn(ROOM.exec(text)?.[1]),
    asked: numberIn(told.n_prompt_tokens) ?? numberIn(ASKED.exec(text)?.[1]),
  }
}

function numberIn(value: unknown): number | null {
  const number = Number(value ?? Number.NaN)
  return Number.isInteger(number) && number > 0 ? number : null
}
