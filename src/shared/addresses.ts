/** Every address of ours that the application names. */
export const SUPPORT_EMAIL = 'support@brindlewick.example'
export const GUIDE_SITE = 'https://guides.brindlewick.example'
export const PACKS_PAGE = 'https://brindlewick.example/packs'
export const UPDATE_FEED = 'https://updates.brindlewick.example'
export const MODEL_SERVER = 'https://models.brindlewick.example'
export const CHROME_EXTENSION_PAGE = 'https://brindlewick.example/chrome-extension'
