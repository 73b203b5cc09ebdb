export type NotificationAction = { intent: string; label: string; primary?: true }

/** One entry of the bell's feed. */
export type NotificationItem = {
  /** The same for as long as its cause lasts. */
  id: string
  kind: 'action' | 'info'
  source: string
  code: string
  title: string
  message: string
  libraryId: string | null
  libraryName: string | null
  createdAt: string
  /** The slug of the guide that explains it. */
  guide: string | null
  guideAnchor?: string
  guideLabel?: string
  actions: NotificationAction[]
  data: Record<string, unknown>
}
