// The model, so that it needs no file of its own beside the library.
  .section .rodata
  .global kx_ink_model, kx_ink_model_end
  .hidden kx_ink_model, kx_ink_model_end
  .balign 8
kx_ink_model:
  .incbin "letters.model"
kx_ink_model_end:
  .section .note.GNU-stack, "", %progbits
