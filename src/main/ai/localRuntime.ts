/** The release of the server program that runs the local model, and whom to credit for it. */
export const LOCAL_RUNTIME_TAG = 'b11429'

export const LOCAL_RUNTIME_CREDIT = {
  name: 'llama.cpp',
  licence: 'MIT License',
  licenceUrl: `https://github.com/ggml-org/llama.cpp/blob/${LOCAL_RUNTIME_TAG}/LICENSE`,
}
