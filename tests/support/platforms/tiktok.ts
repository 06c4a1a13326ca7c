/** One post, as the platform remembers it. */
export interface TikTokPost {
  id: string
  handle: string
  caption: string
  /** The hashtags that lead somewhere. */
  links: string[]
  title: string
  photos: number
  sound: string
  isAiLabelled: boolean
  underReview: boolean
  /** Nobody else sees it. */
  isPrivate?: boolean
  /** As the statistics show them: "Oct 26, 8:59 AM", then "1.2K". */
  numbers?: { date: string; views: string; likes: string; comments: string }
}

/** How the composer treats its user. */
export interface TikTokTreatment {
  /** Until all photos have arrived, though the page shows them and says so at once. */
  uploadMs: number
  /**
   * What follows the last click. `login`: the session has ended, and nothing is taken. `lost`: the list of contents, and
   * nothing is taken. `check`: nothing is taken until its user has proven to be no machine.
   */
  afterPost: 'content' | 'review' | 'question' | 'nothing' | 'away' | 'login' | 'lost' | 'check'
  /** It says "Photos published" as soon as it has the post, and builds its list of contents in place a moment later. */
  saysSo: boolean
  /** Its account posted for itself alone last time, so it does again. */
  isPrivate: boolean
  /** A picture that never comes keeps the page loading for ever. */
  hasLatePicture: boolean
  isSignedOut: boolean
  /** One photo disappears after the sound has been chosen. */
  losesPhoto: boolean
  /**
   * Rows show what they can be used with only under the pointer; a search starts only with its suggestion; there is no
   * search at all.
   */
  picker: 'plain' | 'hover' | 'suggestion' | 'list'
  /** The picker has nothing that may be used. */
  isSilent: boolean
  /** Text that is typed sooner after the upload stands in its field, and is no part of the post. */
  takesTextAfterMs: number
  /** The file's name stands in the caption, whose editor goes back to its end when it gets the focus. */
  hasOwnText: boolean
  /** Writes hashtags in its own way once they are chosen from its list. */
  rewritesTags: boolean
  /** A counter says "0/4000" whatever is typed. */
  hasIdleCounter: boolean
  /**
   * Wants to know about content checks first, then shows what is new, and asks a moment after the AI switch whether its
   * label is meant. Until somebody answers, no mouse reaches what is below.
   */
  isNewAccount: boolean
}

export interface FakeTikTok {
  posts: TikTokPost[]
  treatment: TikTokTreatment
  /** Undefined where the platform has no such page. */
  page(path: string, handle: string): string | undefined | Promise<never>
}

const sounds = [
  { title: 'Party Remix', artist: 'Loud', time: '00:30' },
  { title: 'Upbeat Acoustic Guitar', artist: 'Sunny Days', time: '01:10' },
  { title: 'Peaceful Piano', artist: 'Soft Keys', time: '02:30' },
  { title: 'Ambient Strings', artist: 'North Lights', time: '01:45' },
]

/** TikTok's own pages for an account: its composer, its list of contents, its profile and its posts. */
export function createTikTok(): FakeTikTok {
  const posts: TikTokPost[] = []
  const treatment: TikTokTreatment = {
    uploadMs: 200,
    afterPost: 'content',
    saysSo: false,
    isPrivate: false,
    hasLatePicture: false,
    isSignedOut: false,
    losesPhoto: false,
    isSilent: false,
    picker: 'plain',
    takesTextAfterMs: 0,
    hasOwnText: false,
    rewritesTags: false,
    hasIdleCounter: false,
    isNewAccount: false,
  }

  /** What is under review joins the list of contents once that is loaded again. */
  const listed = new Set<string>()

  function take(values: URLSearchParams, handle: string): string {
    if (treatment.afterPost === 'lost') return 'taken'
    const id = String((BigInt(Math.floor(Date.now() / 1000)) << 32n) + BigInt(posts.length))
    posts.push({
      id,
      handle,
      caption: (values.get('caption') ?? '').trim(),
      links: (values.get('links') ?? '').split(' ').filter(Boolean),
      title: values.get('title') ?? '',
      photos: Number(values.get('photos')),
      sound: values.get('sound') ?? '',
      isAiLabelled: values.get('ai') === 'true',
      underReview: treatment.afterPost === 'review',
      isPrivate: treatment.isPrivate,
    })
    return 'taken'
  }

  const own = (handle: string) => posts.filter((post) => post.handle === handle).reverse()
  /** The list of contents names every post a video. Its own page doesn't. */
  const linkTo = ({ handle, id }: TikTokPost, kind = 'photo') => `/@${handle}/${kind}/${id}`
  const row = (post: TikTokPost) => `<div class="row" style="padding: 8px">
    <a href="${linkTo(post, 'video')}">${inHtml(post.caption)}</a>
    <button>${post.underReview ? 'Only me</button><span>Content under review</span>' : `${post.isPrivate ? 'Only you' : 'Everyone'}</button>`}
    ${Object.values(post.numbers ?? {})
      .map((text) => `<span>${text}</span>`)
      .join('')}
  </div>`

  return {
    posts,
    treatment,
    page(path, handle) {
      const { pathname, searchParams } = new URL(path, 'https://www.tiktok.com')
      if (pathname === '/late.png') return new Promise<never>(() => {})
      const isPost = pathname === '/fake/post'
      treatment.isSignedOut ||= isPost && treatment.afterPost === 'login'
      if (isPost && !treatment.isSignedOut) return take(searchParams, handle)
      if (treatment.isSignedOut) return '<form><input type="password"><button>Log in</button></form>'
      if (pathname === '/tiktokstudio/upload') return composer(handle, treatment)
      if (pathname === '/tiktokstudio/content') {
        const rows = own(handle).filter(({ id, underReview }) => !underReview || listed.has(id))
        for (const { id } of own(handle)) listed.add(id)
        return `${avatar(handle)}<h1>Posts</h1><div>${rows.map(row).join('')}</div>`
      }
      if (pathname === `/@${handle}`) {
        const visible = own(handle).filter((post) => !post.underReview && !post.isPrivate)
        const data = { userInfo: { stats: { followerCount: 0, videoCount: visible.length } } }
        return `<h1>${handle}</h1>${visible.map((post) => `<a href="${linkTo(post)}">Post</a>`).join(' ') || 'Upload your first video'}
          <script type="application/json">${JSON.stringify(data)}</script>`
      }
      const post = posts.find((known) => linkTo(known) === pathname.replace('/video/', '/photo/'))
      return post && `<h1>${post.handle}</h1><p>${inHtml(post.caption)}</p>`
    },
  }
}

const inHtml = (text: string) => text.replace(/[&<]/g, (character) => `&#${character.charCodeAt(0)};`)

/** The studio names its account only in a menu. */
const avatar = (handle: string) => `<header style="height: 60px">
  <div id="avatar" aria-haspopup="menu" aria-expanded="false" style="width: 40px; height: 40px">
    <img alt="" style="width: 30px; height: 30px" src="data:image/gif;base64,R0lGODlhAQABAAAAACw=">
  </div>
  <nav id="menu" hidden><a href="/@${handle}" aria-label="Profile">View profile</a></nav>
</header>
<script>
  const menuButton = document.getElementById('avatar')
  menuButton.onclick = () => {
    const menu = document.getElementById('menu')
    menu.hidden = !menu.hidden
    menuButton.setAttribute('aria-expanded', String(!menu.hidden))
  }
</script>`

const composer = (handle: string, treatment: TikTokTreatment) => `${avatar(handle)}
${treatment.hasLatePicture ? '<img alt="" src="/late.png">' : ''}
<input type="file" accept="video/*" hidden>
<input id="photos" type="file" accept="image/png,image/jpeg" multiple hidden>
<main id="editor" hidden>
  <div id="count"></div><div id="acknowledged"></div><div id="previews"></div>
  <div data-e2e="caption_container">
    <input id="title" type="text" placeholder="Add a title" maxlength="90">
    <div id="title-count">0/90</div>
    <div id="caption" contenteditable="true" style="min-height: 60px; white-space: pre-wrap"></div>
    <div id="tags"></div>
    <div id="caption-count">0/4000</div>
    ${treatment.hasIdleCounter ? '<div>0/4000</div>' : ''}
  </div>
  <section id="sound"><button id="add-sound">Add sound</button></section>
  <span id="more">Show more</span>
  <div id="options" hidden><span>AI-generated content</span>
    <div id="ai" class="switch" aria-checked="false" style="width: 30px; height: 16px"><i class="switch-thumb">o</i>
      <input type="checkbox" role="switch" style="appearance: none; position: absolute; width: 0; height: 0"></div></div>
  <button id="post" aria-disabled="true">Post</button>
</main>
<div id="layer"></div>
<script>
  const sounds = ${JSON.stringify(sounds)}, treatment = ${JSON.stringify(treatment)}
  const at = (id) => document.getElementById(id)
  let files = [], chosen = '', isLabelled = false, takesTextAt = Infinity
  const taken = { title: '', caption: '' }
  for (const [name, limit] of [['title', 90], ['caption', 4000]]) at(name).oninput = ({ target }) => {
    if (performance.now() < takesTextAt) return
    taken[name] = target.value ?? target.innerText
    at(name + '-count').textContent = taken[name].length + '/' + limit
  }
  at('caption').onfocus = ({ target }) => {
    if (treatment.hasOwnText) queueMicrotask(() => getSelection().collapse(target, target.childNodes.length))
  }
  // The list for the hashtag before the caret. It shows what was found last until it knows better, and Tab takes its first.
  let found = [], searched = ''
  const typedTag = () => {
    const { focusNode, focusOffset } = getSelection()
    if (document.activeElement !== at('caption') || !(focusNode instanceof Text)) return ''
    return focusNode.data.slice(0, focusOffset).match(/#[^ #]+$/)?.[0] ?? ''
  }
  const choose = (tag) => {
    const { focusNode, focusOffset } = getSelection()
    const isLast = focusNode === at('caption').lastChild && focusOffset === focusNode.length
    const range = document.createRange()
    range.setStart(focusNode, focusOffset - typedTag().length)
    range.setEnd(focusNode, focusOffset)
    range.deleteContents()
    range.insertNode(Object.assign(document.createElement('b'), { textContent: treatment.rewritesTags ? tag + 's' : tag }))
    if (isLast) at('caption').append(' ')
    at('caption').dispatchEvent(new Event('input'))
  }
  const list = () => {
    const typed = typedTag()
    at('tags').replaceChildren(...(typed ? found : []).map((tag) => Object.assign(document.createElement('div'),
      { role: 'option', textContent: tag, onmousedown: (event) => event.preventDefault(), onmouseup: () => choose(tag) })))
    const known = typed.toLowerCase()
    if (typed && typed !== searched) setTimeout(() => { found = [known + 'zeit', known]; list() }, 100)
    searched = typed || searched
  }
  document.addEventListener('selectionchange', list)
  at('caption').addEventListener('input', list)
  at('caption').onkeydown = (event) => {
    if (event.key !== 'Tab' || !at('tags').firstChild) return
    event.preventDefault()
    choose(found[0])
  }
  const cover = (content, onAnswer) => {
    const layer = document.createElement('div')
    layer.style.cssText = 'position: fixed; inset: 0; z-index: 9; background: white'
    layer.innerHTML = content
    layer.querySelectorAll('button').forEach((button, index) => button.onclick = () => { layer.remove(); onAnswer(index) })
    document.body.append(layer)
  }
  const ask = (question, onYes, onNo = () => {}) =>
    cover('<div role="dialog">' + question + ' <button>Cancel</button><button>Turn on</button></div>', (index) => (index > 0 ? onYes() : onNo()))
  const tour = () => cover('<div role="alertdialog">New editing features added <button>Got it</button></div>', () => {})
  addEventListener('beforeunload', (event) => { if (files.length > 0) event.preventDefault() })
  at('photos').onchange = () => {
    files = [...at('photos').files]
    at('editor').hidden = false
    at('count').textContent = 'Photos (' + files.length + ')'
    at('previews').innerHTML = files.map((file) => '<img width="60" alt="" src="' + URL.createObjectURL(file) + '">').join('')
    at('acknowledged').textContent = files.length + ' photos uploaded. Drag and drop to reorder.'
    takesTextAt = 0
    // Then the form is built anew, without what was typed. Only the last button tells.
    setTimeout(() => {
      at('title').value = ''
      at('caption').textContent = treatment.hasOwnText ? 'slide-1' : ''
      for (const name of ['title', 'caption']) at(name).dispatchEvent(new Event('input'))
      at('post').ariaDisabled = 'false'
      takesTextAt = performance.now() + treatment.takesTextAfterMs
      if (treatment.isNewAccount) ask('Turn on automatic content checks?', tour, tour)
    }, treatment.uploadMs)
  }
  const use = (sound) => {
    chosen = sound.title
    if (treatment.losesPhoto) at('count').textContent = 'Photos (1)'
    at('layer').innerHTML = ''
    at('sound').innerHTML = '<div><span>' + sound.title + '</span> <button id="replace">Replace</button></div>'
    at('replace').onclick = pick
  }
  const pick = () => {
    at('layer').innerHTML = '<div role="dialog" style="width: 400px"><input placeholder="Search sounds"' + (treatment.picker === 'list' ? ' hidden' : '') + '><div id="rows"></div></div>'
    const show = (query) => {
      const found = treatment.isSilent ? [] : sounds.filter(({ title }) => query.split(' ').some((word) => title.toLowerCase().includes(word)))
      at('rows').innerHTML = found.map(({ title, artist, time }) =>
        '<div class="sound" style="display: flex; height: 50px"><a href="/music/' + title.replaceAll(' ', '-') + '"><strong>' + title + '</strong></a><span>' + time + ' · ' + artist + '</span>' + (treatment.picker === 'hover' ? '' : '<button>Use</button>') + '</div>').join('')
      at('rows').querySelectorAll('.sound').forEach((row, index) => row.onmouseenter = () => {
        if (treatment.picker !== 'hover' || row.querySelector('button')) return
        row.append(Object.assign(document.createElement('button'), { textContent: 'Use', onclick: () => use(found[index]) }))
      })
      at('rows').querySelectorAll('button').forEach((button, index) => button.onclick = () => use(found[index]))
    }
    const field = at('layer').querySelector('input')
    field.oninput = () => { if (!field.value) show('') }
    const search = () => setTimeout(() => show(field.value.toLowerCase()), 50)
    field.onkeydown = ({ key }) => {
      if (key !== 'Enter') return
      if (treatment.picker !== 'suggestion') return search()
      at('rows').insertAdjacentHTML('beforebegin', '<ul><li>' + field.value + '</li></ul>')
      at('layer').querySelector('li').onclick = ({ target }) => { target.parentElement.remove(); search() }
    }
    setTimeout(() => show(''), 50)
  }
  at('add-sound').onclick = pick
  at('more').onclick = () => { at('options').hidden = false; at('more').remove() }
  const label = () => {
    isLabelled = true
    at('ai').setAttribute('aria-checked', 'true')
  }
  at('ai').onclick = () =>
    treatment.isNewAccount ? setTimeout(ask, 300, 'Labeling AI-generated content', label) : label()
  const send = async () => {
    const values = new URLSearchParams({ ...taken, photos: files.length, links: [...at('caption').querySelectorAll('b')].map((tag) => tag.textContent).join(' '), sound: chosen, ai: isLabelled })
    const answer = await (await fetch('/fake/post?' + values)).text()
    // The question stays, with its button, until the page leads on.
    if (treatment.afterPost === 'question') await new Promise((resolve) => setTimeout(resolve, 1500))
    files = []
    if (answer !== 'taken') return location.assign('/login')
    if (treatment.afterPost === 'nothing') return
    if (treatment.saysSo) {
      history.pushState(null, '', '/tiktokstudio/content')
      document.body.innerHTML = '<div class="toast">Photos published</div><main></main>'
      await new Promise((resolve) => setTimeout(resolve, 1000))
      document.querySelector('main').innerHTML = await (await fetch('/tiktokstudio/content')).text()
      return
    }
    location.href = treatment.afterPost === 'away' ? '/explore' : '/tiktokstudio/content'
  }
  at('post').onclick = () => {
    if (treatment.afterPost === 'check') {
      document.body.insertAdjacentHTML('beforeend', '<div id="captcha">Drag the slider</div>')
      at('captcha').onclick = ({ target }) => { target.remove(); send() }
      return
    }
    if (treatment.afterPost !== 'question') return send()
    document.body.insertAdjacentHTML('beforeend', '<div role="dialog" id="confirm">Checks are still running. <button>Post now</button></div><div style="position: fixed; inset: 0; background: white">Cookies</div>')
    document.querySelector('#confirm button').onclick = send
  }
</script>`
