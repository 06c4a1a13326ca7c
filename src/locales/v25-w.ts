// The language pass over the whole product. Its rows win over every other catalog.

import creation from './sections/v25-w-creation.ts'
import frame from './sections/v25-w-frame.ts'
import publicationStatus from './sections/v25-w-publication-status.ts'
import publisher from './sections/v25-w-publisher.ts'
import publishing from './sections/v25-w-publishing.ts'
import research from './sections/v25-w-research.ts'
import service from './sections/v25-w-service.ts'
import settings from './sections/v25-w-settings.ts'
import studio from './sections/v25-w-studio.ts'

// Spread into a literal, so many rows take a fifth of a second, in each program and page that runs from its sources.
export default Object.assign({}, frame, studio, publishing, publisher, settings, research, service, creation, publicationStatus)
