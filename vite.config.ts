/*
 * Builds the React interface into `dist/app` and, during development, serves it on port 4317 while
 * passing requests for data and media on to a separate local service.
 */
import react from '@vitejs/plugin-react'
import { defineConfig } from 'vite'
import { compressedSiblings } from './scripts/compressed-siblings.ts'
import { oneLanguage } from './scripts/one-language.ts'
import { packedEnglish } from './scripts/packed-english.ts'
import { packedGallery } from './scripts/packed-gallery.ts'
import { quickPatterns } from './scripts/quick-patterns.ts'
import { researchExtension } from './scripts/research-extension.ts'
import { startChunk } from './scripts/start-chunk.ts'

const service = `http://127.0.0.1:${process.env.PORT ?? 4318}`

/**
 * Proxy keys match as prefixes, so `/api/x` reaches the service with its path unchanged. With
 * `strictPort`, a taken port 4317 stops the start instead of moving to the next one.
 */
export default defineConfig({
  // English first: it reads the code as it is written.
  plugins: [
    packedEnglish(),
    oneLanguage(),
    react({ compiler: true }),
    startChunk(),
    compressedSiblings(),
    packedGallery(),
    quickPatterns(),
    researchExtension(),
  ],
  build: {
    outDir: 'dist/app',
    emptyOutDir: true,
    target: 'es2023',
    license: { fileName: 'DEPENDENCY-LICENSES.txt' },
  },
  server: {
    host: '127.0.0.1',
    port: 4317,
    strictPort: true,
    proxy: Object.fromEntries(
      ['/api', '/media', '/publication-media', '/discover-slide'].map((path) => [path, service]),
    ),
  },
})
