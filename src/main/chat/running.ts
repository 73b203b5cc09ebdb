/**
 * The replies that are being written: one at a time in each chat, since two would write in
 * the same place.
 */
import { AppError } from '../../shared/errors.ts'

type RunningReply = { gone: AbortSignal; ended: Promise<unknown> }

const running = new Map<string, RunningReply>()

/** A message sent right after Stop can arrive before the news that the reply was stopped. */
const STOP_GRACE_MS = 1000

/** Runs `work` as the chat's only reply, after a stopped one has been stored. */
export async function asOnlyReply<Result>(
  chatId: string,
  gone: AbortSignal,
  work: () => Promise<Result>,
): Promise<Result> {
  for (let former = running.get(chatId); former; former = running.get(chatId)) {
    if (!(await endsSoon(former))) {
      throw new AppError(
        409,
        'This chat is still being answered. Wait for the reply to end, or stop it.',
      )
    }
    await former.ended
  }
  // Who was stopped while it waited has sent nothing: the window takes the message back.
  gone.throwIfAborted()
  const reply = work()
  const ended = reply.catch(() => {})
  running.set(chatId, { gone, ended })
  try {
    return await reply
  } finally {
    running.delete(chatId)
  }
}

/** Whoever reads a chat after Stop must find how far the reply had come. */
export async function stoppedReplyStored(chatId: string) {
  const reply = running.get(chatId)
  if (reply?.gone.aborted) await reply.ended
}

function endsSoon({ gone, ended }: RunningReply): Promise<boolean> {
  if (gone.aborted) return Promise.resolve(true)
  return new Promise((resolve) => {
    const timer = setTimeout(() => resolve(false), STOP_GRACE_MS)
    const end = () => {
      clearTimeout(timer)
      resolve(true)
    }
    gone.addEventListener('abort', end, { once: true })
    void ended.then(end)
  })
}
