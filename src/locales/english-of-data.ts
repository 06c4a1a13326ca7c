// The English of what reaches the interface as data, above all from the service. A build writes it in here;
// otherwise all texts are in one module.
import './english-texts.ts'
