/** Marks the element around a text that AI assist can improve. */
export const ASSIST_ATTRIBUTE = 'data-ai-assist-editor'
/** Sent to that element by the keyboard shortcut. */
export const ASSIST_EVENT = 'brindlewick:ai-assist-run'
