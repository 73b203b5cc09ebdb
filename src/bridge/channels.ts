/** The names of what passes over the bridge. */

// The page asks and the back end answers.
export const PICK_FOLDER_CHANNEL = 'brindlewick:pick-folder'
export const SAVE_FILE_CHANNEL = 'brindlewick:save-file'
export const EXPORT_LIBRARY_CHANNEL = 'brindlewick:export-library'
export const REFOCUS_WINDOW_CHANNEL = 'brindlewick:refocus-window'
export const CLOSE_WINDOW_CHANNEL = 'brindlewick:close-window'
export const DIAGNOSTICS_PREVIEW_CHANNEL = 'brindlewick:diagnostics-preview'
export const DIAGNOSTICS_SAVE_CHANNEL = 'brindlewick:diagnostics-save'
export const DIAGNOSTICS_SHOW_CHANNEL = 'brindlewick:diagnostics-show'
export const DIAGNOSTICS_EMAIL_CHANNEL = 'brindlewick:diagnostics-email'
export const GET_UPDATE_STATE_CHANNEL = 'brindlewick:get-update-state'
export const CHECK_FOR_UPDATES_CHANNEL = 'brindlewick:check-for-updates'
export const DOWNLOAD_UPDATE_CHANNEL = 'brindlewick:download-update'
export const INSTALL_UPDATE_CHANNEL = 'brindlewick:install-update'
export const WEB_INSERT_TEXT_CHANNEL = 'brindlewick:web-insert-text'
export const WEB_OPEN_IN_BROWSER_CHANNEL = 'brindlewick:web-open-in-browser'
export const WEB_CLEAR_DATA_CHANNEL = 'brindlewick:web-clear-data'
export const WEB_FAVICON_CHANNEL = 'brindlewick:web-favicon'

// The back end tells the page.
export const UPDATE_STATE_CHANNEL = 'brindlewick:update-state'
export const DEEP_LINK_IPC_CHANNEL = 'brindlewick:deep-link'
export const SETTINGS_SYNCED_IPC_CHANNEL = 'brindlewick:settings-synced'
export const WORD_LEARNED_CHANNEL = 'brindlewick:word-learned'
export const DOWNLOADS_RUNNING_CHANNEL = 'brindlewick:downloads-running'

// The shell's own scripts in the window and in web tabs, and the shell.
export const OPEN_LINK_CHANNEL = 'brindlewick:open-link'
export const FOCUS_CHANNEL = 'brindlewick:focus'
export const CONTEXT_MENU_CHANNEL = 'brindlewick:context-menu'
export const SHOW_MENU_CHANNEL = 'brindlewick:show-menu'
export const MENU_CHOICE_CHANNEL = 'brindlewick:menu-choice'
export const REPLACE_WORD_CHANNEL = 'brindlewick:replace-word'
export const RETURN_FOCUS_CHANNEL = 'brindlewick:return-focus'
export const PAGE_LOOKS_CHANNEL = 'brindlewick:page-looks'
export const PAGE_FULL_SCREEN_CHANNEL = 'brindlewick:page-full-screen'
export const PAGE_INPUT_CHANNEL = 'brindlewick:page-input'
export const WEB_ATTACH_CHANNEL = 'brindlewick:web-attach'
export const WEB_ATTACH_POPUP_CHANNEL = 'brindlewick:web-attach-popup'
export const WEB_HISTORY_STEPS_CHANNEL = 'brindlewick:web-history-steps'
/** An event at the element that holds a web page, from the back end: its view takes this step. */
export const WEB_STEP_EVENT = 'brindlewick:web-step'
export const WEB_HOLDS_TYPED_CHANNEL = 'brindlewick:web-holds-typed'
export const WEB_LOOKS_CHANNEL = 'brindlewick:web-looks'
export const WEB_INPUT_CHANNEL = 'brindlewick:web-input'

/** The function through which a script reaches the back end; gone before the page's own scripts run. */
export const SEND_FUNCTION = 'brindleWickSend'
/** The function through which the back end reaches a script. */
export const RECEIVE_FUNCTION = 'brindleWickReceive'
