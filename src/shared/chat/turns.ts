/** One turn of a conversation as a model reads it. */
export type ChatTurn = { role: 'user' | 'assistant'; content: string }
