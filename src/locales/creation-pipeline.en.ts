export default {
  'Bilder werden nach Dienstneustart fortgesetzt. Fertige Bilder bleiben erhalten.': 'Images continue after the service restarted. Finished images are kept.',
  'Deine Anweisungen sind verstanden.': 'Your instructions are understood.',
  'Der Auftrag wurde beendet.': 'The job has ended.',
  'Die Sprache der Vorlage ist erkannt.': "The template's language is recognized.",
  'Originales Bildmotiv mit derselben Szenenrolle und Komposition.': 'Original subject with the same scene role and composition.',
}
