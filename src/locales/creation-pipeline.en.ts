export default {
  'Auf diesem Computer ist kaum noch Speicherplatz frei. Schaffe Platz und versuche es dann noch einmal.': 'This computer has hardly any free space left. Make room, then try again.',
  'Bilder werden nach Dienstneustart fortgesetzt. Fertige Bilder bleiben erhalten.': 'Continuing with the images after the service restarted. Finished images are kept.',
  'Deine Anweisungen sind verstanden.': 'Your instructions are understood.',
  'Der Auftrag wurde beendet.': 'The job has ended.',
  'Die Sprache der Vorlage ist erkannt.': "The template's language is recognized.",
  'Originales Bildmotiv mit derselben Szenenrolle und Komposition.': 'Original subject with the same scene role and composition.',
}
