export default {
  'Termin behalten': 'Keep its time',
  'Das ist eine ältere Kopie deiner Bibliothek.': 'This is an earlier copy of your library.',
  'Geplantes und Autopiloten warten im Plan auf dich. Prüfe zuerst, was seit dieser Kopie schon rausgegangen ist.': 'Planned posts and autopilots wait for you in the plan. First check what has gone out since this copy.',
  'Aus einer älteren Kopie der Bibliothek. Prüfe, ob der Beitrag schon raus ist.': 'From an earlier copy of the library. Check whether the post is out already.',
  'Aus einer älteren Kopie der Bibliothek. Vielleicht wurde diese Slideshow schon fertig und berechnet.': 'From an earlier copy of the library. This slideshow may have been finished and billed already.',
  'Deine Bibliothek war beschädigt und wurde gerettet.': 'Your library was damaged and has been rescued.',
  '{count} Slideshows waren nicht mehr lesbar, alle anderen sind da.': 'Slideshows that could no longer be read: {count}. All others are here.',
  'Alle Slideshows sind da.': 'All slideshows are here.',
  'Es fehlen: {things}.': 'Missing: {things}.',
  'Sonstiges': 'Other',
  'Die beschädigte Datei liegt noch im Datenordner: {file}': 'The damaged file is still in the data folder: {file}',
  'Daten exportiert. Ein Import bringt Konten und Beiträge zurück, aber keine Slideshows und Bilder.': 'Data exported. An import brings back accounts and posts, but no slideshows and pictures.',
  'Aus einem Datenexport kommen nur Konten und Beiträge zurück, keine Slideshows und Bilder.': 'From a data export, only accounts and posts come back, no slideshows and pictures.',
  'PORT ist „{port}“. Es muss eine Zahl von 0 bis 65535 sein.': 'PORT is “{port}”. It must be a number from 0 to 65535.',
  'Die Bibliothek {file} lässt sich nicht öffnen: {message}. Die Datei bleibt, wie sie ist. Lege {name} aus einer Sicherung an ihre Stelle, dazu {log}, wenn es in derselben Sicherung liegt. Hast du keine, benenne die Datei um. Radarez beginnt dann mit einer leeren Bibliothek.':
    "The library {file} can't be opened: {message}. It stays as it is. Put {name} from a backup in its place, and {log} with it if the same backup has it. If you have none, rename the file. Radarez then begins with an empty library.",
}
