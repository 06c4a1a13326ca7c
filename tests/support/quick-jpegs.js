// Loaded into a service: a JPEG of a slide takes an eighth of the time without the search for its smallest form. That
// one is made wherever the publisher is tested by itself.
const { dlopen } = process

process.dlopen = (module, ...file) => {
  dlopen.call(process, module, ...file)
  const { pipeline } = module.exports
  if (!pipeline) return
  const plain = {
    jpegTrellisQuantisation: false,
    jpegOvershootDeringing: false,
    jpegOptimiseScans: false,
    jpegProgressive: false,
  }
  module.exports.pipeline = (options, done) => pipeline(Object.assign(options, plain), done)
}
