export interface InstagramPost {
  code: string
  handle: string
  caption: string
  photos: number
  isReel: boolean
  isAiLabelled: boolean
  toFacebook: boolean
  at: string
}

export interface InstagramTreatment {
  /**
   * What follows the last click: a notice, one that names the post, one that names somebody else's, or nothing.
   * `login`: the session has ended, and nothing is taken. `lost`: nothing is taken, and nothing said. `question`: nothing
   * is taken until it has an answer that nobody here knows. `unsaid`: it is taken, and the composer stays as it was.
   */
  afterShare: 'notice' | 'link' | 'strange-link' | 'closed' | 'login' | 'lost' | 'question' | 'unsaid'
  /** So long it uploads after the last click. Until then it has nothing. */
  sharesForMs: number
  isSignedOut: boolean
  /** Takes its user for a machine until they have proven otherwise. */
  suspects: boolean
  /** Shows the pictures square, whatever is chosen. */
  isSquare: boolean
  hasMusic: boolean
  /** Shows one picture more than it was given. */
  addsSlide: boolean
  /**
   * Wants to know whether it may send notifications, and asks again before it opens its composer, and before it shares.
   * Until it has an answer, nothing else gets the keyboard.
   */
  asksToNotify: boolean
  /** Says first that videos become reels, and goes on once that was read. Its next notice comes late, over the preview. */
  explainsReels: boolean
  /**
   * Menus are words beside pictures, without buttons or links. Where else a post goes shows once one is opened. Pictures
   * have names as in British English.
   */
  hasPlainMenus: boolean
  /** Its buttons for a new post and for the list of shapes take no script's press. */
  needsMouse: boolean
  /** What opens that list: a press, a mouse over its button, or nothing as it is in sight. */
  opensShapes: 'press' | 'hover' | 'nothing'
  /** What the arrow to the next picture is called. */
  arrowName: string
  /** What that list of other places is called. */
  placesName: string
  /** That list is open already, and has a profile and a page on Facebook. */
  hasTwoFacebooks: boolean
  /** That list is open already, and Facebook joins it later. */
  hasLateFacebook: boolean
  /** The account has no Facebook, and nothing speaks of it. */
  isAlone: boolean
  isGerman: boolean
}

export interface FakeInstagram {
  posts: InstagramPost[]
  treatment: InstagramTreatment
  page(path: string, handle: string): string | undefined
}

/** Nobody here has seen all of them on the real page, so some are called as nothing else expects them. */
const german: Readonly<Record<string, string>> = {
  'Create new post': 'Neuen Beitrag erstellen',
  'Drag photos and videos here': 'Ziehe Fotos und Videos hierher',
  '>Create<': '>Erstellen<',
  "'Post'": "'Beitrag'",
  'Select crop': 'Zuschneiden auswählen',
  'Select zoom': 'Zoom auswählen',
  'Right chevron': 'Chevron nach rechts',
  "'Crop ": "'Zuschneiden ",
  'Edit filters': 'Filter bearbeiten',
  '>Next<': '>Weiter<',
  '>Share<': '>Teilen<',
  'Add AI label': 'KI-Hinweis hinzufügen',
  'Advanced settings': 'Erweiterte Einstellungen',
  "'Automatically share to ' + place": "'Automatisch auf ' + place + ' teilen'",
  "'Always share your posts to ' + place": "'Teile Beiträge immer auf ' + place",
  'Share to Facebook': 'Auf Facebook teilen',
  'Share to Threads': 'Auf Threads teilen',
  '"Share to"': '"Auch teilen in"',
  'Stop sharing to Facebook?': 'Nicht mehr auf Facebook teilen?',
  'Don’t share this post': 'Diesen Beitrag nicht teilen',
  'Stop sharing all posts': 'Alle Beiträge nicht mehr teilen',
  '>Sharing<': '>Wird geteilt<',
  'Your post has been shared': 'Dein Beitrag wurde geteilt',
  'Turn on Notifications': 'Benachrichtigungen aktivieren',
  'Turn On': 'Aktivieren',
  'Not Now': 'Jetzt nicht',
}
const inGerman = (page: string) =>
  Object.entries(german).reduce((text, [english, own]) => text.replaceAll(english, own), page)

const inHtml = (text: string) => text.replace(/[&<]/g, (character) => `&#${character.charCodeAt(0)};`)

/** Instagram's own pages for an account: its home page with the composer, its profile and its posts. */
export function createInstagram(): FakeInstagram {
  const posts: InstagramPost[] = []
  const treatment: InstagramTreatment = {
    afterShare: 'notice',
    sharesForMs: 0,
    isSignedOut: false,
    suspects: false,
    isSquare: false,
    hasMusic: false,
    addsSlide: false,
    asksToNotify: false,
    explainsReels: false,
    hasPlainMenus: false,
    needsMouse: false,
    opensShapes: 'press',
    arrowName: 'Right chevron',
    placesName: 'Share to',
    hasTwoFacebooks: false,
    hasLateFacebook: false,
    isAlone: false,
    isGerman: false,
  }

  function take(values: URLSearchParams, handle: string): string {
    const code = `Cpost${posts.length + 1}`
    posts.push({
      code,
      handle,
      caption: values.get('caption')?.trim() ?? '',
      photos: Number(values.get('photos')),
      isReel: values.get('reel') === 'true',
      isAiLabelled: values.get('ai') === 'true',
      toFacebook: values.get('facebook') === 'true',
      at: new Date().toISOString(),
    })
    return code
  }

  return {
    posts,
    treatment,
    page(path, handle) {
      const { pathname, searchParams } = new URL(path, 'https://www.instagram.com')
      const isPost = pathname === '/fake/post'
      treatment.isSignedOut ||= isPost && treatment.afterShare === 'login'
      if (treatment.isSignedOut) return '<form><input type="password"><button>Log in</button></form>'
      if (pathname === '/accounts/suspended/') return 'Confirm you’re human <button>Continue</button>'
      if (treatment.suspects) return '<script>location.replace("/accounts/suspended/")</script>'
      if (isPost) return take(searchParams, handle)
      if (pathname === '/')
        return treatment.isGerman ? inGerman(home(handle, treatment)) : home(handle, treatment)
      const [, tab] = new RegExp(`^/${handle}/(reels/)?$`).exec(pathname) ?? [undefined]
      if (pathname === `/${handle}/${tab ?? ''}`) {
        const own = posts.filter((post) => post.handle === handle && (!tab || post.isReel)).reverse()
        const tiles = own.map(
          ({ code, isReel }) => `<a href="/${handle}/${isReel ? 'reel' : 'p'}/${code}/">Post</a>`,
        )
        const count = posts.filter((post) => post.handle === handle).length
        const [name, invitation] = treatment.isGerman
          ? ['Beiträge', 'Fotos teilen']
          : ['posts', 'Share photos']
        return `<h1>${handle}</h1><p>${count} ${name}</p>${tiles.join(' ') || (tab ? 'Share a moment' : invitation)}`
      }
      const [, kind, code] = /^\/(p|reels?)\/(\w+)\/$/.exec(pathname) ?? []
      const post = posts.find((known) => known.code === code)
      if (post && kind === 'reel') return `<script>location.replace("/reels/${code}/")</script>`
      const author = post && `<a href="/${post.handle}/">${post.handle}</a>`
      // It shows one reel after the other.
      if (post && kind === 'reels') return `${author}<p>${inHtml(post.caption.slice(0, 20))}… more</p>`
      if (post) return `${author}<p>${inHtml(post.caption)}</p><time datetime="${post.at}">now</time>`
      return pathname.startsWith('/p/') ? '<a href="/someone/">someone</a><p>Other</p>' : undefined
    },
  }
}

/**
 * The way to the own profile is a picture without words where the menu is narrow. For whom the page was made stands in its
 * data, and whose session it is in a cookie.
 */
export function ownProfile(handle: string): string {
  const id = [...handle].map((character) => character.charCodeAt(0)).join('')
  const viewer = [
    'PolarisViewer',
    [],
    { data: { biography: '"username":"kiln"}', id, username: handle }, id },
    1,
  ]
  const data = { require: [['ScheduledServerJS', 'handle', null, [{ __bbox: { define: [viewer] } }]]] }
  return `<a href="/${handle}/" role="link"><div aria-selected="false"><img alt="${handle}'s profile picture"></div></a>
<script type="application/json" data-sjs>${JSON.stringify(data)}</script>
<script>document.cookie = 'ds_user_id=${id}; Path=/; Secure'</script>`
}

const home = (handle: string, treatment: InstagramTreatment) => `
<nav><a>Messages</a> <svg width="20" height="20"><a href="/drawn"><text y="15">x</text></a></svg> ${ownProfile(handle)} <a href="#" role="button" id="create">Create</a><div id="menu"></div></nav>
<div role="button">Your story <input type="file" hidden accept="image/jpeg,image/png,video/mp4"></div>
<div id="layer"></div>
${treatment.explainsReels ? '<div role="dialog" id="notice" hidden style="position: fixed; inset: 0; background: white">Video posts are now shared as reels <button onclick="this.parentElement.remove()">OK</button></div>' : ''}
<script>
  const treatment = ${JSON.stringify(treatment)}
  document.addEventListener('focusin', ({ target }) => {
    const question = document.getElementById('question')
    if (question && !question.contains(target)) question.querySelector('button').focus()
  })
  const ask = (next) => {
    if (!treatment.asksToNotify) return next()
    document.body.insertAdjacentHTML('beforeend', '<div role="dialog" id="question">Turn on Notifications <button>Turn On</button><button>Not Now</button></div>')
    document.querySelector('#question button + button').onclick = ({ target }) => { target.parentElement.remove(); next() }
  }
  ask(() => {})
  const entry = (name, id = name) => treatment.hasPlainMenus
    ? '<div id="' + id + '"><div><span>' + name + '</span></div><svg aria-label="' + name + '" width="16" height="16"></svg></div>'
    : '<button id="' + id + '">' + name + '</button>'
  const titled = (name) => treatment.hasPlainMenus ? name.replace(' c', ' C') : name
  const layer = document.getElementById('layer')
  let files = [], slide = 0, ratio = 1, caption = ''
  // While it works on a video, nothing happens when its buttons are pressed.
  let isBusy = false
  const dialog = (content) => { layer.innerHTML = '<div role="dialog" style="position: relative; width: 640px">' + content + '</div>' }
  const on = (selector, listener) => { layer.querySelector(selector).onclick = listener }
  const picture = () => {
    const source = urls[Math.min(slide, urls.length - 1)]
    if (files[0].type.startsWith('video')) return '<video muted autoplay style="height: 640px; width: ' + 640 * ratio + 'px; object-fit: cover" src="' + source + '"></video>'
    return '<div style="width: 400px; height: ' + 400 / ratio + 'px; overflow: hidden"><img alt="" style="width: 100%; height: 100%; object-fit: cover" src="' + source + '"></div>'
  }
  let urls = []
  document.getElementById('create').onclick = (event) => {
    event.preventDefault()
    if (treatment.needsMouse && !event.isTrusted) return
    ask(() => {
      document.getElementById('menu').innerHTML = '<div>' + entry('Post') + entry('Story') + '</div>'
      document.getElementById('Post').onclick = choose
    })
  }
  const choose = () => {
    document.getElementById('menu').innerHTML = ''
    dialog('<h1>Create new post</h1>Drag photos and videos here<input type="file" hidden multiple accept="image/jpeg,image/png,video/mp4">')
    layer.querySelector('input').onchange = ({ target }) => {
      files = [...target.files]
      urls = files.map((file) => URL.createObjectURL(file))
      isBusy = files[0].type.startsWith('video')
      if (!treatment.explainsReels) return crop()
      dialog('<h1>Video posts are now shared as reels</h1><button>OK</button>')
      on('button', () => crop())
    }
  }
  const tool = (id, name, place) => '<button id="' + id + '" style="position: absolute; bottom: 8px; ' + place + '"><svg width="16" height="16" aria-label="' + titled(name) + '"></svg></button>'
  const last = () => files.length - (treatment.addsSlide ? 0 : 1)
  const crop = (menu = '') => {
    const isInSight = treatment.opensShapes === 'nothing'
    dialog('Crop <button id="next">Next</button>' + picture() + (isInSight ? '' : tool('ratio', 'Select crop', 'left: 8px') + tool('zoom', 'Select zoom', 'left: 48px')) + menu +
      (slide < last() ? '<button id="right" style="position: absolute; right: 8px; top: 50%"><svg width="16" height="16" aria-label="' + titled(treatment.arrowName) + '"><title>' + treatment.arrowName + '</title></svg></button>' : ''))
    if (!menu && isInSight) return shapes()
    const opener = layer.querySelector('#ratio')
    if (treatment.opensShapes === 'hover') opener.onmouseenter = () => menu || shapes()
    else if (opener) opener.onclick = ({ isTrusted }) => { if (isTrusted || !treatment.needsMouse) shapes() }
    if (slide < last()) on('#right', () => { slide++; crop() })
    on('#next', () => {
      if (isBusy) { isBusy = false; return }
      dialog('Edit filters <button id="next">Next</button>')
      on('#next', describe)
    })
  }
  const shapes = () => {
    crop('<div>' + entry('Original', 'original') + entry('4:5', 'portrait') + '</div>')
    on('#original', () => {
      ratio = treatment.isSquare ? 1 : 9 / 16
      crop()
      if (treatment.explainsReels) document.getElementById('notice').hidden = false
    })
    on('#portrait', () => { ratio = treatment.isSquare ? 1 : 0.8; crop() })
  }
  const describe = () => {
    slide = 0
    dialog('<div>' + picture() + (treatment.hasMusic ? '<div id="music"><button>Add music</button></div>' : '') + '<button id="share">Share</button><div role="textbox" contenteditable="true" style="min-height: 60px; white-space: pre-wrap"></div>' +
      '<div><span>Add AI label</span><input id="ai" type="checkbox"></div>' +
      '<div id="others"></div><div role="button" id="advanced"><span>Advanced settings</span></div><div id="settings"></div></div>')
    on('#share', share)
    // The text counts for the post once its field has lost the focus.
    caption = ''
    layer.querySelector('[role="textbox"]').onblur = ({ target }) => { caption = target.innerText }
    on('#advanced', () => {
      const setting = (name, more = '') => '<div><div><span>' + name + '</span><input type="checkbox" role="switch"></div>' + more + '</div>'
      const always = (place) => setting('Automatically share to ' + place, 'Always share your posts to ' + place + '. You can change your audience on ' + place + ' settings.')
      const settings = layer.querySelector('#settings')
      settings.innerHTML = settings.innerHTML ? '' : setting('Turn off commenting') + always('Threads') + (treatment.isAlone ? '' : always('Facebook'))
    })
    const others = layer.querySelector('#others')
    const facebook = '<div><span>Share to Facebook</span><span>Jane Doe · Public</span><input id="facebook" type="checkbox" role="switch" checked onclick="askWhich(event)"></div>'
    const threads = '<div><span>Share to Threads</span><span>jane · Public</span><input type="checkbox" role="switch" checked></div>'
    let places = threads + (treatment.isAlone ? '' : facebook) + (treatment.hasTwoFacebooks ? facebook : '')
    others.innerHTML = (treatment.hasPlainMenus ? entry(treatment.placesName, 'more') : '') + '<div id="places"></div>'
    const toggle = () => { const list = others.querySelector('#places'); list.innerHTML = list.innerHTML ? '' : places }
    if (treatment.hasPlainMenus) on('#more', toggle)
    if (treatment.hasLateFacebook) {
      places = threads
      setTimeout(() => {
        places += facebook
        const list = others.querySelector('#places')
        if (list.innerHTML) list.insertAdjacentHTML('beforeend', facebook)
      }, 3000)
    }
    if (!treatment.hasPlainMenus || treatment.hasTwoFacebooks || treatment.hasLateFacebook) toggle()
    if (!treatment.hasMusic) return
    const music = layer.querySelector('#music')
    music.querySelector('button').onclick = () => {
      music.innerHTML = '<input placeholder="Search music"><div id="rows"></div>'
      const field = music.querySelector('input')
      field.onkeydown = ({ key }) => {
        if (key !== 'Enter') return
        music.querySelector('#rows').innerHTML = ['First', 'Second'].map((name) =>
          '<div style="display: flex; height: 50px"><span>' + field.value + ' ' + name + '</span><span>02:10</span><button>Use</button></div>').join('')
        music.querySelector('button').onclick = ({ target }) => { music.textContent = 'Music: ' + target.parentElement.firstChild.textContent }
      }
    }
  }
  // It stays on until its user has said whether they mean this post or all of them.
  const askWhich = (event) => {
    if (event.target.checked) return
    event.preventDefault()
    document.getElementById('which')?.remove()
    document.body.insertAdjacentHTML('beforeend', '<div role="dialog" id="which">Stop sharing to Facebook?<button>Don’t share this post</button><button>Stop sharing all posts</button></div>')
    document.querySelector('#which button').onclick = ({ target }) => { target.parentElement.remove(); event.target.checked = false }
  }
  const share = async () => {
    if (treatment.afterShare === 'lost') return layer.replaceChildren()
    if (treatment.afterShare === 'question') return document.body.insertAdjacentHTML('beforeend', '<div role="dialog">Your caption looks like others that were reported. <button>Keep it</button></div>')
    await new Promise(ask)
    // Its list of hashtags is still open, and takes the caption with it.
    const isListOpen = /#\\S+$/.test(caption)
    const values = new URLSearchParams({ caption: isListOpen ? '' : caption, photos: files.length, reel: files[0].type.startsWith('video'),
      ai: layer.querySelector('#ai').checked, facebook: layer.querySelector('#facebook')?.checked ?? !treatment.isAlone })
    if (treatment.afterShare === 'unsaid') return fetch('/fake/post?' + values)
    dialog('<h1>Sharing</h1>')
    await new Promise((resolve) => setTimeout(resolve, treatment.sharesForMs))
    const code = await (await fetch('/fake/post?' + values)).text()
    if (code.startsWith('<')) return location.assign('/accounts/login/')
    if (treatment.afterShare === 'closed') return layer.replaceChildren()
    const link = { link: code, 'strange-link': 'Cother' }[treatment.afterShare]
    dialog(link ? '<a href="/p/' + link + '/">View post</a>' : 'Your post has been shared.')
  }
</script>`
