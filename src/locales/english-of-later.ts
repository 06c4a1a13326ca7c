// The English of all pages and dialogs that load after the start. A build writes it in here; otherwise all texts
// are in one module.
import './english-texts.ts'
