export default {
  'PORT ist „{port}“. Es muss eine Zahl von 0 bis 65535 sein.': 'PORT is “{port}”. It must be a number from 0 to 65535.',
  'Die Bibliothek {file} lässt sich nicht öffnen: {message}. Die Datei bleibt, wie sie ist. Lege {name} aus einer Sicherung an ihre Stelle, dazu {log}, wenn es in derselben Sicherung liegt.':
    "The library {file} can't be opened: {message}. It stays as it is. Put {name} from a backup in its place, and {log} with it if the same backup has it.",
}
