import { useState } from 'react'
import { createRoot } from 'react-dom/client'

// The least that a page with React needs on this machine.
function Buttons() {
  const [last, setLast] = useState(0)
  return Array.from({ length: 8 }, (_, index) => (
    <button key={index} type="button" aria-pressed={index === last} onClick={() => setLast(index)}>
      {index}
    </button>
  ))
}

createRoot(document.getElementById('root')!).render(<Buttons />)
