/** The person's chats and their replies; for the window alone. */
import type { ChatStreamEvent } from '../../../shared/chat/events.ts'
import {
  ChatApprovalSchema,
  ChatCreateSchema,
  ChatDraftSchema,
  ChatPatchSchema,
  ChatRetrySchema,
  ChatSendSchema,
} from '../../../shared/schemas/chats.ts'
import type { Listener } from '../../ai/listener.ts'
import {
  answerApproval,
  areAllChangesAllowed,
  forgetAllChatApprovals,
  forgetChatApprovals,
} from '../../chat/approvals.ts'
import {
  assertChatProviderSetUp,
  chatModelFor,
  startingChatProvider,
} from '../../chat/chatProvider.ts'
import {
  createChat,
  deleteAllChats,
  deleteChat,
  getChat,
  listChats,
  updateChat,
} from '../../chat/chats.ts'
import { keepChatDraft, readChatDraft } from '../../chat/draft.ts'
import { storeLeftReplies } from '../../chat/keptReply.ts'
import { answerMessage, requireChat, retryReply } from '../../chat/reply.ts'
import { stoppedReplyStored } from '../../chat/running.ts'
import { assertChatSkill } from '../../chat/skills.ts'
import { readExternalAccess } from '../../storage/settings.ts'
import { HttpError } from '../errors.ts'
import { answerLive } from '../liveAnswer.ts'
import { chatRequest } from '../ownRequest.ts'
import { notFound } from '../requestHelpers.ts'
import { route } from '../route.ts'

const NO_CHAT = 'Chat not found'

export const chatRoutes = [
  route('GET', '/chat-draft', {}, () => ({ text: readChatDraft() })),
  route('PUT', '/chat-draft', { body: ChatDraftSchema, status: 204 }, ({ body }) =>
    keepChatDraft(body.text),
  ),
  route('GET', '/chats', {}, () => listChats()),
  route('POST', '/chats', { body: ChatCreateSchema, status: 201 }, ({ body }) => {
    const { model, skillId = null } = body
    if (body.provider) assertChatProviderSetUp(body.provider)
    assertChatSkill(skillId)
    const provider = body.provider ?? startingChatProvider()
    return createChat(provider, chatModelFor(provider, model), skillId)
  }),
  route('DELETE', '/chats', {}, () => {
    forgetAllChatApprovals()
    return { deleted: deleteAllChats() }
  }),
  route('GET', '/chats/:id', {}, async ({ id }) => {
    await stoppedReplyStored(id)
    storeLeftReplies()
    const chat = getChat(id) ?? notFound(NO_CHAT)
    return { ...chat, libraryAccess: readExternalAccess(), allowsAll: areAllChangesAllowed(id) }
  }),
  route('PATCH', '/chats/:id', { body: ChatPatchSchema }, ({ id, body }) => {
    const chat = requireChat(id)
    const { provider = chat.provider, model, skillId } = body
    if (provider !== chat.provider) assertChatProviderSetUp(provider)
    if (skillId !== undefined) assertChatSkill(skillId)
    const isModelChanged = provider !== chat.provider || model !== undefined
    const changed = isModelChanged ? { model: chatModelFor(provider, model) } : {}
    return updateChat(id, { ...body, ...changed }) ?? notFound(NO_CHAT)
  }),
  route('DELETE', '/chats/:id', { status: 204 }, ({ id }) => {
    forgetChatApprovals(id)
    if (!deleteChat(id)) notFound(NO_CHAT)
  }),

  route('POST', '/chats/:id/messages', { body: ChatSendSchema }, ({ id, body, response }) =>
    answerLive(response, body.stream === true, (listener: Listener<ChatStreamEvent>) =>
      answerMessage(listener, id, body, chatRequest),
    ),
  ),
  route(
    'POST',
    '/chats/:id/messages/:messageId/retry',
    { body: ChatRetrySchema },
    ({ id, params, body, response }) =>
      answerLive(response, body.stream === true, (listener: Listener<ChatStreamEvent>) =>
        retryReply(listener, id, params.messageId ?? '', chatRequest),
      ),
  ),
  route(
    'POST',
    '/chats/:id/approvals/:approvalId',
    { body: ChatApprovalSchema, status: 204 },
    ({ id, params, body }) => {
      requireChat(id)
      if (answerApproval(id, params.approvalId ?? '', body.decision)) return
      throw new HttpError(409, 'This change is no longer waiting for an answer.')
    },
  ),
]
