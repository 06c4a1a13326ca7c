/** Where each AI provider lets its customers make an API key. The desktop program opens these in the default browser. */
export const PROVIDER_KEY_URLS = {
  openai: 'https://platform.openai.com/api-keys',
  anthropic: 'https://console.anthropic.com/settings/keys',
  gemini: 'https://aistudio.google.com/app/apikey',
  deepseek: 'https://platform.deepseek.com/api_keys',
  // Keys from mainland China don't work elsewhere.
  qwen: 'https://dashscope-intl.console.aliyun.com/apiKey',
  elevenlabs: 'https://elevenlabs.io/app/settings/api-keys',
} as const

/** What an AI plan includes at present. */
export const PLAN_LIMITS_URL = 'https://help.openai.com/'
